import type { ShellWindow } from '../../../shell';

/**
 * Counts the subscriptions of each window to each server, because two components of a window may subscribe to the same
 * server and unsubscribe separately.
 */
export class WindowSubscriptions {
  readonly #windowsByServer = new Map<string, Map<ShellWindow, number>>();

  add(serverId: string, window: ShellWindow): void {
    const windows = this.#windowsByServer.get(serverId) ?? new Map<ShellWindow, number>();
    this.#windowsByServer.set(serverId, windows);
    windows.set(window, (windows.get(window) ?? 0) + 1);
  }

  remove(serverId: string, window: ShellWindow): void {
    const left = (this.#windowsByServer.get(serverId)?.get(window) ?? 0) - 1;
    if (left > 0) this.#windowsByServer.get(serverId)?.set(window, left);
    else this.removeAll(serverId, window);
  }

  /** Removes all subscriptions of a window to a server. */
  removeAll(serverId: string, window: ShellWindow): void {
    const windows = this.#windowsByServer.get(serverId);
    windows?.delete(window);
    if (windows?.size === 0) this.#windowsByServer.delete(serverId);
  }

  /** The subscribed windows. Removes closed ones. */
  windows(serverId: string): Iterable<ShellWindow> {
    const windows = this.#windowsByServer.get(serverId);
    if (!windows) return [];
    for (const window of windows.keys()) if (window.destroyed) this.removeAll(serverId, window);
    return windows.keys();
  }
}
