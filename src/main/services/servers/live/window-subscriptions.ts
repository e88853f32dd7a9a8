import type { ShellWindow } from '../../../shell';

/**
 * Which windows follow which server, and how often each has asked to: two parts of one window may follow the same
 * server, and one that ends must not silence the other.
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

  /** However often it has asked. */
  removeAll(serverId: string, window: ShellWindow): void {
    const windows = this.#windowsByServer.get(serverId);
    windows?.delete(window);
    if (windows?.size === 0) this.#windowsByServer.delete(serverId);
  }

  /** Those that are still there; the others are forgotten. */
  windows(serverId: string): Iterable<ShellWindow> {
    const windows = this.#windowsByServer.get(serverId);
    if (!windows) return [];
    for (const window of windows.keys()) if (window.destroyed) this.removeAll(serverId, window);
    return windows.keys();
  }
}
