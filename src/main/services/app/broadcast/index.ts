import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { EventChannel, EventContract } from '#shared/types/core/ipc-contract';
import type { ServerRecord } from '#shared/types/server-record';
import { sendToWindow } from '../../../channels';
import type { ShellWindow } from '../../../shell';

let rendererWindow: ShellWindow | undefined;

/** Sets the window that receives change events. */
export function setBroadcastRendererWindow(window: ShellWindow | undefined): void {
  rendererWindow = window;
}

/** Whether a window is open that receives change events. */
export const isRendererOpen = (): boolean => rendererWindow?.destroyed === false;

/** Sends a change event to the window. Never throws, so that services can call it whether or not a window is open. */
export function sendToRenderer<Channel extends EventChannel>(
  channel: Channel,
  ...args: EventContract[Channel]
): void {
  try {
    sendToWindow(rendererWindow, channel, ...args);
  } catch (error) {
    console.error(`[Broadcast] "${channel}" could not be sent:`, messageOf(error));
  }
}

/** Sends the current list of servers to the window. */
export function broadcastServerListUpdated(servers: readonly ServerRecord[]): void {
  sendToRenderer(IPC_CHANNELS.SERVER_LIST_UPDATED, servers.length > 0 ? servers : 'NONE');
}
