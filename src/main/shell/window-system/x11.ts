import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import x11 from 'x11';
import { abortableSleep } from '#node/cancellation';
import { decodePng } from '../png';
import type { NativeWindow, WindowSystem } from '../types';
import { XConnection } from './x11-connection';

/** How long a browser may take to open its window. */
const PATIENCE_MS = 10_000;
/** How long a window manager may take to show or hide a window before we go on without it. */
const MANAGER_PATIENCE_MS = 1000;

const VIEWABLE = 2;
/** Bits of WM_NORMAL_HINTS, and where its numbers stand. */
const USER_POSITION = 1;
const MINIMUM_SIZE = 16;
const HINTS_LENGTH = 18;
const FROM_A_TASKBAR = 2;

/** Whether a process is the browser or one of those it started: they share the process group that it leads. */
function isOfBrowser(pid: number | undefined, browserPid: number): boolean {
  if (pid === browserPid) return true;
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'latin1');
    return Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[2]) === browserPid;
  } catch {
    return false;
  }
}

/**
 * Where the window is: `held` in a window of ours that is never shown, so that the window manager has not seen it
 * yet, `away` after it was hidden, or `managed`.
 */
type Place = 'held' | 'away' | 'managed';

class X11Window implements NativeWindow {
  #place: Place = 'managed';
  /** What the window manager forgets about a hidden window: maximised, always on top … */
  #states: readonly number[] = [];
  #icon: Buffer | undefined;
  #minimum: readonly [number, number] | undefined;

  constructor(
    private readonly x: XConnection,
    private readonly id: number,
  ) {
    // The browser sets both anew when the page changes or the window is resized.
    x.onEvent(async ({ name, wid, atom }) => {
      if (name !== 'PropertyNotify' || wid !== id) return;
      if (atom === (await x.atom('_NET_WM_ICON'))) await this.#keepIcon();
      if (atom === (await x.atom('WM_NORMAL_HINTS'))) await this.#keepMinimumSize();
    });
  }

  /** Takes a new window off the screen before the window manager puts it there. */
  async hold(holder: number): Promise<void> {
    if (await this.#isViewable()) return this.hide();
    const position = await this.#position();
    this.x.client.ReparentWindow(this.id, holder, position.x, position.y);
    this.#place = 'held';
  }

  async hide(): Promise<void> {
    if (this.#place !== 'managed') return;
    this.#place = 'away';
    const { x, id } = this;
    const [states, position] = await Promise.all([x.numbers(id, '_NET_WM_STATE'), this.#position()]);
    this.#states = states;
    x.client.UnmapWindow(id);
    // A minimised window is unmapped already: only this tells the window manager to let go of it.
    x.client.SendEvent(x.root, 0, x11.eventMask.SubstructureRedirect | x11.eventMask.SubstructureNotify, {
      name: 'UnmapNotify',
      event: x.root,
      wid: id,
      fromConfigure: false,
    });
    await this.#until(false);
    void position;
  }

  async show(): Promise<void> {
    const { x, id } = this;
    if (this.#place === 'held') {
      const { x: left, y: top } = await this.#position();
      x.client.ReparentWindow(id, x.root, left, top); // the server asks the window manager to show it
    } else {
      if (this.#place === 'away') await x.setNumbers(id, '_NET_WM_STATE', 'ATOM', this.#states);
      x.client.MapWindow(id);
    }
    this.#place = 'managed';
    const activate = await x.atom('_NET_ACTIVE_WINDOW');
    x.client.SendClientMessage(x.root, id, activate, 32, [FROM_A_TASKBAR, 0, 0]);
    await this.#until(true);
  }

  async setIcon(pngPath: string): Promise<void> {
    const { width, height, rgba } = decodePng(await readFile(pngPath));
    const icon = Buffer.alloc((2 + width * height) * 4);
    icon.writeUInt32LE(width, 0);
    icon.writeUInt32LE(height, 4);
    for (let at = 0; at < rgba.length; at += 4) {
      icon.set([rgba[at + 2] ?? 0, rgba[at + 1] ?? 0, rgba[at] ?? 0, rgba[at + 3] ?? 0], at + 8);
    }
    this.#icon = icon;
    await this.x.setNumbers(this.id, '_NET_WM_ICON', 'CARDINAL', icon);
  }

  async setMinimumSize(width: number, height: number): Promise<void> {
    this.#minimum = [width, height];
    await this.#keepMinimumSize();
  }

  async #keepIcon(): Promise<void> {
    const { x, id } = this;
    const icon = this.#icon;
    if (!icon) return;
    const atom = await x.atom('_NET_WM_ICON');
    const now = await x.ask<{ readonly bytesAfter: number }>((answer) =>
      x.client.GetProperty(0, id, atom, 0, 0, 0, answer),
    );
    if (now && now.bytesAfter !== icon.length) await x.setNumbers(id, '_NET_WM_ICON', 'CARDINAL', icon);
  }

  async #keepMinimumSize(): Promise<void> {
    if (!this.#minimum) return;
    const [width, height] = this.#minimum;
    const hints = [...(await this.x.numbers(this.id, 'WM_NORMAL_HINTS'))];
    const flags = hints[0] ?? 0;
    if (flags & MINIMUM_SIZE && hints[5] === width && hints[6] === height) return;
    while (hints.length < HINTS_LENGTH) hints.push(0);
    hints[0] = flags | MINIMUM_SIZE;
    hints[5] = width;
    hints[6] = height;
    await this.x.setNumbers(this.id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints);
  }

  async #position(): Promise<{ readonly x: number; readonly y: number }> {
    const geometry = await this.x.ask<{ readonly xPos: number; readonly yPos: number }>((answer) =>
      this.x.client.GetGeometry(this.id, answer),
    );
    return { x: geometry?.xPos ?? 0, y: geometry?.yPos ?? 0 };
  }

  async #isViewable(): Promise<boolean> {
    const attributes = await this.x.ask<{ readonly mapState: number }>((answer) =>
      this.x.client.GetWindowAttributes(this.id, answer),
    );
    return attributes?.mapState === VIEWABLE;
  }

  async #until(viewable: boolean): Promise<void> {
    const end = performance.now() + MANAGER_PATIENCE_MS;
    while ((await this.#isViewable()) !== viewable && performance.now() < end) await abortableSleep(5);
  }
}

/** Watches for the browser's first real window, and answers it before it is on the screen. */
async function findNewWindow(x: XConnection, browserPid: number): Promise<number | undefined> {
  const [pid, type, normal] = await Promise.all([
    x.atom('_NET_WM_PID'),
    x.atom('_NET_WM_WINDOW_TYPE'),
    x.atom('_NET_WM_WINDOW_TYPE_NORMAL'),
  ]);
  return new Promise((resolve) => {
    const finish = (window: number | undefined) => {
      clearTimeout(timer);
      stopListening();
      resolve(window);
    };
    const timer = setTimeout(() => finish(undefined), PATIENCE_MS);
    /** A browser also has windows that it never shows; they have no type. */
    const consider = async (window: number) => {
      const [[owner], types] = await Promise.all([
        x.numbers(window, '_NET_WM_PID'),
        x.numbers(window, '_NET_WM_WINDOW_TYPE'),
      ]);
      if (types.includes(normal) && isOfBrowser(owner, browserPid)) finish(window);
    };
    const watch = (window: number) => {
      x.client.ChangeWindowAttributes(window, { eventMask: x11.eventMask.PropertyChange });
      void consider(window);
    };
    const stopListening = x.onEvent((event) => {
      if (event.name === 'CreateNotify' && !event.overrideRedirect) watch(event.wid);
      if (event.name === 'PropertyNotify' && (event.atom === pid || event.atom === type))
        void consider(event.wid);
    });
    x.client.ChangeWindowAttributes(x.root, { eventMask: x11.eventMask.SubstructureNotify });
    // It may have been there before we were.
    void x.numbers(x.root, '_NET_CLIENT_LIST').then((windows) => windows.forEach(watch));
  });
}

export function createWindowSystem(): WindowSystem {
  const connection = XConnection.open();
  connection.catch(() => {}); // whoever asks for a window hears of it
  let holder: number | undefined;
  return {
    async find(browserPid) {
      const x = await connection;
      const id = await findNewWindow(x, browserPid);
      if (id === undefined) return undefined;
      if (holder === undefined) {
        holder = x.client.AllocID();
        x.client.CreateWindow(holder, x.root, 0, 0, 1, 1, 0, 0, 0, 0, { overrideRedirect: true });
      }
      const window = new X11Window(x, id);
      await window.hold(holder);
      return window;
    },

    async close() {
      (await connection.catch(() => undefined))?.close();
    },
  };
}
