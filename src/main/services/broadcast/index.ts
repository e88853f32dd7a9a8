import { messageOf } from '#node/errors';
import type { EventChannel, EventContract } from '#shared/types/core/ipc-contract';
import { sendToWindow } from '../../channels';
import type { ShellWindow } from '../../shell';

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
