import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { EventChannel, EventContract } from '#shared/types/core/ipc-contract';
import type { ServerRecord } from '#shared/types/server-record';
import { sendToWindow } from '../../../channels';
import type { ShellWindow } from '../../../shell';

let rendererWindow: ShellWindow | undefined;

/** The window that hears of changes from now on. */
export function setBroadcastRendererWindow(window: ShellWindow | undefined): void {
  rendererWindow = window;
}

/**
 * Tells the window about a change. Never throws, so that whoever changed something need not care whether anybody
 * looks: without a window, the event is dropped.
 */
export function sendToRenderer<Channel extends EventChannel>(
  channel: Channel,
  ...args: EventContract[Channel]
): void {
  try {
    sendToWindow(rendererWindow, channel, ...args);
  } catch (error) {
    console.error(`[Broadcast] "${channel}" was not sent:`, messageOf(error));
  }
}

/** Tells the window which servers there are now. */
export function broadcastServerListUpdated(servers: readonly ServerRecord[]): void {
  sendToRenderer(IPC_CHANNELS.SERVER_LIST_UPDATED, servers.length > 0 ? servers : 'NONE');
}
