import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import x11, { type XEvent } from 'x11';
import { abortableSleep } from '#node/cancellation';
import { decodePng } from '#node/png';
import { SerialQueue } from '#node/serial-queue';
import type { NativeWindow, WindowSystem } from '../types';
import { XConnection } from './x11-connection';

/** How long a browser may take to open its window. */
const TIMEOUT_MS = 10_000;
/** How long to wait for the window manager to show or hide a window. */
const MANAGER_TIMEOUT_MS = 1000;

/** The browser's invisible helper windows are narrower than this. */
const MIN_WIDTH = 100;

const VIEWABLE = 2;
/** In WM_NORMAL_HINTS: the flag for a minimum size, the position of the size, and the number of values. */
const HAS_MINIMUM = 16;
const MINIMUM_AT = 5;
const HINTS_LENGTH = 18;
/** The action in a request that changes _NET_WM_STATE. */
const REMOVE = 0;
/** Marks a request as caused by the user, so that the window manager allows the focus. */
const FROM_USER = 2;

/** Whether a process belongs to the browser: all its processes are in the process group of the first one. */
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
 * `held`: inside an invisible window of this program and unknown to the window manager. The browser then
 * considers its window visible and draws the page, which is complete when the window appears. `away`:
 * withdrawn from the window manager, as programs do with their own windows.
 */
type Place = 'held' | 'away' | 'managed';

class X11Window implements NativeWindow {
  #place: Place = 'managed';
  /** States such as maximised or always on top, which the window manager gets when the window is shown. */
  #states: readonly number[] = [];
  #icon: Buffer | undefined;
  #minimum: readonly [width: number, height: number] | undefined;
  readonly #queue = new SerialQueue();

  constructor(
    private readonly x: XConnection,
    private readonly id: number,
    /** The invisible parent of held windows. */
    private readonly holder: number,
  ) {
    const { StructureNotify, PropertyChange } = x11.eventMask;
    x.client.ChangeWindowAttributes(id, { eventMask: StructureNotify | PropertyChange });
    const stopListening = x.onEvent((event) => {
      if (event.wid !== id) return;
      if (event.name === 'DestroyNotify') stopListening(); // the id may be reused for another window
      void this.#handleEvent(event);
    });
  }

  /** Moves a new window into the holder before the window manager can show it. */
  hold(left: number, top: number): void {
    this.#place = 'held';
    this.x.client.ReparentWindow(this.id, this.holder, left, top);
  }

  /** Sets the window's background until the browser has drawn the page. */
  fill(color: number): void {
    const opaque = 0xff000000;
    this.x.client.ChangeWindowAttributes(this.id, { backgroundPixel: opaque + color });
  }

  hide(): Promise<void> {
    return this.#queue.run(() => this.#hide());
  }

  show(): Promise<void> {
    return this.#queue.run(() => this.#show());
  }

  async #hide(): Promise<void> {
    const { x, id } = this;
    const hidden = await x.atom('_NET_WM_STATE_HIDDEN');
    if (this.#place === 'managed') {
      this.#place = 'away';
      this.#states = (await x.numbers(id, '_NET_WM_STATE')).filter((state) => state !== hidden);
      x.client.UnmapWindow(id);
      // A minimised window is unmapped already, so the window manager must be told separately to release it.
      const toManager = x11.eventMask.SubstructureRedirect | x11.eventMask.SubstructureNotify;
      const unmapped = { name: 'UnmapNotify', event: x.root, wid: id, fromConfigure: false };
      x.client.SendEvent(x.root, 0, toManager, unmapped);
      await this.#waitFor(async () => !(await x.numbers(id, 'WM_STATE'))[0]);
    }
    // Marked as hidden, so that the browser stops drawing.
    await x.setNumbers(id, '_NET_WM_STATE', 'ATOM', [...this.#states, hidden]);
  }

  async #show(): Promise<void> {
    const { x, id } = this;
    const activate = await x.atom('_NET_ACTIVE_WINDOW');
    const before = this.#place;
    if (before !== 'managed') await x.setNumbers(id, '_NET_WM_STATE', 'ATOM', this.#states);
    this.#place = 'managed';
    if (before !== 'managed') {
      // A withdrawn window can be in the holder too, if the window manager had it for a moment before `hold`.
      const position = await x.ask<{ readonly xPos: number; readonly yPos: number }>((answer) =>
        x.client.GetGeometry(id, answer),
      );
      x.client.ReparentWindow(id, x.root, position?.xPos ?? 0, position?.yPos ?? 0);
    }
    x.client.MapWindow(id);
    x.client.SendClientMessage(x.root, id, activate, 32, [FROM_USER, 0, 0]);
    await this.#waitFor(() => this.#isViewable());
  }

  async setIcon(pngPath: string): Promise<void> {
    const { width, height, rgba } = decodePng(await readFile(pngPath));
    const icon = Buffer.alloc(8 + rgba.length);
    icon.writeUInt32LE(width, 0);
    icon.writeUInt32LE(height, 4);
    icon.set(rgba, 8);
    // From red, green, blue to blue, green, red. This must be fast, because the window is about to be shown.
    for (let at = 8; at < icon.length; at += 4) {
      const red = icon[at] as number;
      icon[at] = icon[at + 2] as number;
      icon[at + 2] = red;
    }
    this.#icon = icon;
    await this.x.setNumbers(this.id, '_NET_WM_ICON', 'CARDINAL', icon);
  }

  async setMinimumSize(width: number, height: number): Promise<void> {
    this.#minimum = [width, height];
    await this.#applyMinimumSize();
  }

  async #handleEvent({ name, atom, message_type: type, data, parent }: XEvent): Promise<void> {
    const { x } = this;
    if (name === 'ReparentNotify' && parent !== this.holder && this.#place === 'held') {
      this.#place = 'managed'; // the window manager was faster
      await this.hide();
    }
    if (name === 'ClientMessage' && type === (await x.atom('_NET_WM_STATE')) && this.#place !== 'managed') {
      // The browser sends its requests to the window manager, which does not manage the window at the moment.
      const [action, ...changed] = data.slice(0, 3);
      const others = this.#states.filter((state) => !changed.includes(state));
      this.#states = action === REMOVE ? others : [...others, ...changed.filter(Boolean)];
    }
    // The browser overwrites these when the page or the window's size changes.
    if (name === 'PropertyNotify' && atom === (await x.atom('_NET_WM_ICON'))) await this.#restoreIcon();
    if (name === 'PropertyNotify' && atom === (await x.atom('WM_NORMAL_HINTS')))
      await this.#applyMinimumSize();
  }

  async #restoreIcon(): Promise<void> {
    const { x, id } = this;
    const icon = this.#icon;
    const atom = await x.atom('_NET_WM_ICON');
    const property = await x.ask<{ readonly bytesAfter: number }>((answer) =>
      x.client.GetProperty(0, id, atom, 0, 0, 0, answer),
    );
    if (icon && property && property.bytesAfter !== icon.length) {
      await x.setNumbers(id, '_NET_WM_ICON', 'CARDINAL', icon);
    }
  }

  async #applyMinimumSize(): Promise<void> {
    if (!this.#minimum) return;
    const hints = [...(await this.x.numbers(this.id, 'WM_NORMAL_HINTS'))];
    const flags = hints[0] ?? 0;
    if (flags & HAS_MINIMUM && this.#minimum.every((length, at) => hints[MINIMUM_AT + at] === length)) return;
    while (hints.length < HINTS_LENGTH) hints.push(0);
    hints[0] = flags | HAS_MINIMUM;
    hints.splice(MINIMUM_AT, 2, ...this.#minimum);
    await this.x.setNumbers(this.id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints);
  }

  async #isViewable(): Promise<boolean> {
    const attributes = await this.x.ask<{ readonly mapState: number }>((answer) =>
      this.x.client.GetWindowAttributes(this.id, answer),
    );
    return attributes?.mapState === VIEWABLE;
  }

  async #waitFor(condition: () => Promise<boolean>): Promise<void> {
    const end = performance.now() + MANAGER_TIMEOUT_MS;
    while (!(await condition()) && performance.now() < end) await abortableSleep(5);
  }
}

/** Waits for the browser's window and moves it into the holder as soon as it is created. */
async function holdNewWindow(
  x: XConnection,
  browserPid: number,
  holder: number,
): Promise<X11Window | undefined> {
  return new Promise((resolve) => {
    const finish = (window?: X11Window) => {
      clearTimeout(timer);
      stopListening();
      resolve(window);
    };
    const timer = setTimeout(finish, TIMEOUT_MS);
    // The browser creates small windows first, so its program is known before the real window appears.
    const isBrowser = new Map<number, boolean>();
    const stopListening = x.onEvent(async ({ name, wid, x: left, y: top, width, overrideRedirect }) => {
      if (name !== 'CreateNotify') return;
      const program = x.programOf(wid);
      if (!isBrowser.has(program)) isBrowser.set(program, isOfBrowser(await x.pidOf(wid), browserPid));
      if (!isBrowser.get(program) || overrideRedirect || width < MIN_WIDTH) return;
      const window = new X11Window(x, wid, holder);
      window.hold(left, top);
      finish(window);
    });
    x.client.ChangeWindowAttributes(x.root, { eventMask: x11.eventMask.SubstructureNotify });
  });
}

/** Throws when the X server does not answer. */
export async function createWindowSystem(backgroundColor: string): Promise<WindowSystem> {
  const x = await XConnection.open();
  let holder: number | undefined;
  return {
    async find(browserPid) {
      if (holder === undefined) {
        holder = x.client.AllocID();
        x.client.CreateWindow(holder, x.root, 0, 0, 1, 1, 0, 0, 0, 0, { overrideRedirect: true });
      }
      const window = await holdNewWindow(x, browserPid, holder);
      window?.fill(Number.parseInt(backgroundColor.slice(1), 16));
      return window;
    },

    close: async () => x.close(),
  };
}
