import {
  createPopupMenu,
  deleteObject,
  destroyIcon,
  destroyMenu,
  getCursorPos,
  insertMenuItem,
  menuItem,
  notifyIcon,
  postMessage,
  setForegroundWindow,
  shellNotifyIcon,
  trackPopupMenu,
} from './functions';
import { iconOf, menuPictureOf, type PictureSource, smallIconSize } from './pictures';

interface MenuEntry {
  /** A separator has no label. */
  readonly label?: string;
  readonly enabled?: boolean;
  readonly shortcut?: string;
  readonly picture?: PictureSource;
}

export interface TrayRequest {
  readonly tray: string;
  readonly image: string;
  readonly tooltip: string;
  readonly revision: number;
  readonly menu: readonly MenuEntry[];
}

export interface NotificationRequest {
  readonly notification: number;
  readonly title: string;
  readonly body: string;
}

type Say = (event: string, details: object) => void;

/** The message by which Windows tells the window about clicks. */
export const TRAY_MESSAGE = 0x8001;
const BUTTON_UP = 0x202;
const DOUBLE_CLICK = 0x203;
const RIGHT_BUTTON_UP = 0x205;
const NOTIFICATION_CLICK = 0x405;

const ADD = 0;
const MODIFY = 1;
const DELETE = 2;
const HAS_MESSAGE_ICON_TOOLTIP = 0x7;
const HAS_NOTIFICATION = 0x10;

const HAS_STATE_ID_PICTURE_LABEL = 0x1 | 0x2 | 0x80 | 0x40;
const HAS_TYPE = 0x100;
const SEPARATOR = 0x800;
const DISABLED = 0x3;
const RETURNS_CHOICE = 0x100;

class TrayIcon {
  #icon = 0;
  #image = '';
  #request: TrayRequest;
  #notification = 0;
  #isSecondClick = false;

  constructor(
    private readonly window: number,
    private readonly id: number,
    private readonly say: Say,
    request: TrayRequest,
  ) {
    this.#request = request;
    this.#loadImage();
    if (!this.show()) throw new Error('Windows shows no tray icon');
  }

  change(request: TrayRequest): void {
    this.#request = request;
    this.#loadImage();
    this.show();
  }

  /** Adds the icon if the taskbar does not have it, which also happens when the taskbar restarts. */
  show(): boolean {
    return this.#tell(MODIFY) || this.#tell(ADD);
  }

  remove(): void {
    this.#tell(DELETE);
    destroyIcon(this.#icon);
  }

  notify({ notification, title, body }: NotificationRequest): void {
    this.#notification = notification;
    // An empty text would show nothing.
    this.#tell(MODIFY, { flags: HAS_NOTIFICATION, title, body: body || ' ' });
  }

  handle(event: number): void {
    const { tray } = this.#request;
    if (event === DOUBLE_CLICK) this.#isSecondClick = true;
    else if (event === BUTTON_UP) {
      if (!this.#isSecondClick) this.say('tray.click', { tray });
      this.#isSecondClick = false;
    } else if (event === RIGHT_BUTTON_UP) this.#showMenu();
    else if (event === NOTIFICATION_CLICK)
      this.say('notification.click', { notification: this.#notification });
  }

  #tell(what: number, more: object = { flags: HAS_MESSAGE_ICON_TOOLTIP }): boolean {
    const { tooltip } = this.#request;
    const common = { size: notifyIcon.size, window: this.window, id: this.id, message: TRAY_MESSAGE };
    return shellNotifyIcon(what, { ...common, icon: this.#icon, tooltip, ...more }) !== 0;
  }

  #loadImage(): void {
    const { image } = this.#request;
    if (image === this.#image) return;
    const old = this.#icon;
    this.#icon = iconOf({ file: image }, smallIconSize());
    this.#image = image;
    if (old) destroyIcon(old);
  }

  /** A request that arrives meanwhile applies to the next menu. */
  #showMenu(): void {
    const { tray, revision, menu: entries } = this.#request;
    const menu = createPopupMenu();
    const pictures = entries.map((entry) => (entry.picture ? menuPictureOf(entry.picture) : 0));
    for (const [index, { label, enabled, shortcut }] of entries.entries()) {
      // A single "&" would underline the next letter, and a tab begins the shortcut.
      const name = label?.replaceAll('&', '&&').replaceAll('\t', ' ');
      const item =
        name === undefined
          ? { mask: HAS_TYPE, type: SEPARATOR }
          : {
              mask: HAS_STATE_ID_PICTURE_LABEL,
              id: index + 1,
              state: enabled ? 0 : DISABLED,
              label: shortcut ? `${name}\t${shortcut}` : name,
              picture: pictures[index],
            };
      insertMenuItem(menu, index, 1, { size: menuItem.size, ...item });
    }
    const pointer = { x: 0, y: 0 };
    getCursorPos(pointer);
    // Without these two calls, the menu would stay open when the user clicks elsewhere.
    setForegroundWindow(this.window);
    const chosen = trackPopupMenu(menu, RETURNS_CHOICE, pointer.x, pointer.y, this.window, null);
    postMessage(this.window, 0, 0, 0);
    destroyMenu(menu);
    for (const picture of pictures) if (picture) deleteObject(picture);
    if (chosen > 0) this.say('tray.menu', { tray, revision, index: chosen - 1 });
  }
}

/** The tray icons of the application. */
export class TrayIcons {
  readonly #icons = new Map<string, { readonly number: number; readonly icon: TrayIcon }>();
  #lastNumber = 0;

  constructor(
    private readonly window: number,
    private readonly say: Say,
  ) {}

  show(request: TrayRequest): void {
    const shown = this.#icons.get(request.tray);
    if (shown) shown.icon.change(request);
    else {
      // Used again after a failure, because a busy taskbar may show the icon all the same.
      const number = this.#lastNumber + 1;
      const icon = new TrayIcon(this.window, number, this.say, request);
      this.#lastNumber = number;
      this.#icons.set(request.tray, { number, icon });
    }
  }

  remove(tray: string): void {
    this.#icons.get(tray)?.icon.remove();
    this.#icons.delete(tray);
  }

  /** An icon that is not removed stays in the tray until the pointer touches it. */
  removeAll(): void {
    for (const tray of [...this.#icons.keys()]) this.remove(tray);
  }

  /** The taskbar has restarted. */
  restore(): void {
    for (const { icon } of this.#icons.values()) icon.show();
  }

  notify(request: NotificationRequest): void {
    const [first] = this.#icons.values();
    if (!first) throw new Error('Windows shows notifications only beside a tray icon');
    first.icon.notify(request);
  }

  handle(number: number, event: number): void {
    [...this.#icons.values()].find((each) => each.number === number)?.icon.handle(event);
  }
}
