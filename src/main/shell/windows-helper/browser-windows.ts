import { guid, objectFrom, release } from './com';
import {
  asWindowEvent,
  closeHandle,
  createToolhelp32Snapshot,
  enableWindow,
  enumWindows,
  getDpiForSystem,
  getForegroundWindow,
  getWindowProperties,
  getWindowRect,
  getWindowText,
  getWindowThreadProcessId,
  isIconic,
  isWindow,
  isWindowVisible,
  postMessage,
  process32First,
  process32Next,
  processEntry,
  setForegroundWindow,
  setWindowPos,
  setWinEventHook,
  showWindow,
} from './functions';
import { iconOf, largeIconSize, type PictureSource, smallIconSize } from './pictures';
import { I_PROPERTY_STORE, setTaskbarProperty } from './taskbar-properties';

/* The windows of the browser, which is another program. */

const HIDE = 0;
const SHOW = 5;
const RESTORE = 9;
const ABOVE_ALL = -1;
const NOT_ABOVE_ALL = -2;
const KEEP_SIZE = 0x1;
const KEEP_PLACE = 0x2;
const KEEP_ORDER = 0x4;
const DO_NOT_ACTIVATE = 0x10;
const DO_NOT_WAIT = 0x4000;
const SET_ICON = 0x80;
const END_OF_MOVING_OR_SIZING = 0xb;
const ALL_PROCESSES = 2;

const adopted = new Set<number>();
const minimums = new Map<number, { readonly width: number; readonly height: number }>();
let followsSizes = false;

function checked(window: number): number {
  if (!isWindow(window)) throw new Error('The window is gone');
  return window;
}

/** A process and all below it, because a started program may only have started the browser. */
function familyOf(process: number): ReadonlySet<number> {
  const parents = new Map<number, number>();
  const snapshot = createToolhelp32Snapshot(ALL_PROCESSES, 0);
  const entry = { size: processEntry.size, process: 0, parent: 0 };
  for (let more = process32First(snapshot, entry); more; more = process32Next(snapshot, entry))
    parents.set(entry.process, entry.parent);
  closeHandle(snapshot);

  const family = new Set([process]);
  for (const member of family) {
    for (const [child, parent] of parents) if (parent === member) family.add(child);
  }
  return family;
}

const titleOf = (window: number): string => {
  const text = Buffer.alloc(1024);
  return text.toString('utf16le', 0, getWindowText(window, text, text.length / 2) * 2);
};

export function findWindow(process: number, title: string): number | null {
  const family = familyOf(process);
  let match: number | null = null;
  enumWindows((window) => {
    const owner: [number] = [0];
    getWindowThreadProcessId(window, owner);
    // Some browsers add their own name.
    if (!family.has(owner[0]) || !titleOf(window).startsWith(title)) return 1;
    match = window;
    return 0;
  }, 0);
  return match;
}

/** What the taskbar starts and shows when the user pins the window. */
export interface Relaunch {
  readonly id: string;
  readonly name: string;
  readonly command: string;
  readonly icon: string;
}

/** Without this, "Pin to taskbar" would pin the browser. */
export function setRelaunch(window: number, relaunch: Relaunch): void {
  const properties = objectFrom((result) =>
    getWindowProperties(checked(window), guid(I_PROPERTY_STORE), result),
  );
  try {
    // The id comes last, because it makes the others take effect.
    for (const name of ['command', 'icon', 'name', 'id'] as const)
      setTaskbarProperty(properties, name, relaunch[name]);
  } finally {
    release(properties);
  }
}

/**
 * Makes dialogs belong to this window. A file dialog disables its owner, also when the helper has died meanwhile, so the
 * window is enabled again.
 */
export function adopt(window: number): void {
  adopted.add(checked(window));
  enableWindow(window, 1);
}

/** The window that a dialog belongs to: the one that the user works with, or else a visible one. */
export function ownerOr(other: number): number {
  const front = getForegroundWindow();
  if (adopted.has(front)) return front;
  return [...adopted].find((window) => isWindowVisible(window) && !isIconic(window)) ?? other;
}

/** Hiding a window also removes it from the taskbar. */
export const hide = (window: number): void => void showWindow(checked(window), HIDE);

export function show(window: number): void {
  showWindow(checked(window), isIconic(window) ? RESTORE : SHOW);
  if (setForegroundWindow(window)) return;
  // Only the program that the user works with may pass on the keyboard. Raising a window is always allowed.
  for (const order of [ABOVE_ALL, NOT_ABOVE_ALL])
    setWindowPos(window, order, 0, 0, 0, 0, KEEP_SIZE | KEEP_PLACE | DO_NOT_ACTIVATE);
}

/** The icons are never destroyed, because the window draws with them until it gets others. */
export function setIcon(window: number, picture: PictureSource): void {
  checked(window);
  for (const [kind, size] of [smallIconSize(), largeIconSize()].entries())
    postMessage(window, SET_ICON, kind, iconOf(picture, size));
}

/**
 * Only the browser itself could limit the size of its window. From here, a window that the user has made too small grows
 * back when the user lets go.
 */
export function setMinimum(window: number, width: number, height: number): void {
  const magnification = getDpiForSystem() / 96;
  minimums.set(checked(window), { width: width * magnification, height: height * magnification });
  if (!followsSizes) {
    const listener = asWindowEvent((_hook, _event, resized) => enlarge(resized));
    setWinEventHook(END_OF_MOVING_OR_SIZING, END_OF_MOVING_OR_SIZING, 0, listener, 0, 0, 0);
    followsSizes = true;
  }
  enlarge(window);
}

function enlarge(window: number): void {
  const minimum = minimums.get(window);
  const now = { left: 0, top: 0, right: 0, bottom: 0 };
  if (!minimum || isIconic(window) || !getWindowRect(window, now)) return;
  const [width, height] = [now.right - now.left, now.bottom - now.top];
  if (width >= minimum.width && height >= minimum.height) return;
  const size = [Math.max(width, minimum.width), Math.max(height, minimum.height)].map(Math.round);
  const flags = KEEP_PLACE | KEEP_ORDER | DO_NOT_ACTIVATE | DO_NOT_WAIT;
  setWindowPos(window, 0, 0, 0, size[0] ?? 0, size[1] ?? 0, flags);
}
