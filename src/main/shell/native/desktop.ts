/*
 * Turns tray icons, dialogs, notifications and power events into requests to one shared
 * DesktopHelper, and the helper's events back into callbacks. Functions cannot be sent to another
 * process, so click handlers stay here and an event names its target by numbers: a menu revision
 * with an entry index, or a notification number. Tray icons and power events are lasting requests
 * that survive a restart of the helper. Dialogs and notifications are sent once and fail if the
 * helper ends before answering.
 */
import { resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { encodePng } from '#node/png';
import type {
  Desktop,
  FileDialogOptions,
  MenuEntry,
  PixelImage,
  PowerEvent,
  Tray,
  TrayOptions,
} from '../types';
import type { DesktopHelper, Details } from './desktop-helper';

/** How many old menus and notifications still accept clicks, because the user may still see them. */
const MAX_REMEMBERED = 20;

/** Stores a value and removes the oldest one. */
function storeLatest<Value>(all: Map<number, Value>, number: number, value: Value): void {
  all.set(number, value);
  // Relies on numbers that rise by one: storing 21 removes 1 and leaves 2 to 21. Up to 20 there is
  // nothing to remove.
  all.delete(number - MAX_REMEMBERED);
}

/**
 * Swaps the first and third byte of each four-byte pixel, because the input has blue first and the
 * PNG needs red first: 10, 20, 30, 255 becomes 30, 20, 10, 255. The swap is written to a copy, so
 * the caller's pixels stay unchanged.
 */
function asPng({ size, pixels }: PixelImage): string {
  const rgba = Uint8Array.from(pixels);
  for (let at = 0; at < rgba.length; at += 4) {
    rgba[at] = pixels[at + 2] ?? 0;
    rgba[at + 2] = pixels[at] ?? 0;
  }
  return encodePng({ width: size, height: size, rgba }).toString('base64');
}

/** A picture as the helper expects it: a file, or PNG data. */
const pictureOf = (icon: string | PixelImage): Details =>
  typeof icon === 'string' ? { file: resolve(icon) } : { data: asPng(icon) };

/** A separator is an entry without a label. */
function menuDetails(entry: MenuEntry): Details {
  // The empty object keeps the separator's place in the list. Without it, the index in a click
  // would point to the wrong entry.
  if (entry.kind === 'separator') return {};
  const { label, enabled = true, icon, shortcut } = entry;
  return { label, enabled, shortcut, picture: icon ? pictureOf(icon) : undefined };
}

/** Every change sends the complete icon, so that a restarted helper needs only the last request. */
class HelperTray implements Tray {
  destroyed = false;
  #image: string;
  #tooltip: string;
  #revision = 0;
  #menu: readonly MenuEntry[] = [];
  /**
   * The menus by revision. A click on a menu that was opened before a change still runs the entry
   * the user saw.
   */
  readonly #menus = new Map<number, readonly MenuEntry[]>();
  readonly #unlisten: readonly (() => void)[];

  constructor(
    private readonly helper: DesktopHelper,
    private readonly options: TrayOptions,
  ) {
    this.#image = options.imagePath;
    this.#tooltip = options.title;
    // All trays share one helper and receive each other's events, so each one picks out its own by
    // id.
    const isMine = ({ tray }: Details) => tray === options.id;
    this.#unlisten = [
      helper.listen('tray.click', (details) => isMine(details) && options.click?.()),
      helper.listen('tray.menu', (details) => isMine(details) && this.#handleClick(details)),
    ];
  }

  async show(): Promise<void> {
    const { id, template = false } = this.options;
    await this.helper.keep(this.#key, 'tray', {
      tray: id,
      image: resolve(this.#image),
      template,
      tooltip: this.#tooltip,
      revision: this.#revision,
      menu: this.#menu.map(menuDetails),
    });
  }

  setImage(pngPath: string): void {
    this.#image = pngPath;
    this.#change();
  }

  setTooltip(text: string): void {
    this.#tooltip = text;
    this.#change();
  }

  setMenu(entries: readonly MenuEntry[]): void {
    this.#menu = entries;
    // The first menu gets revision 1; 0 means that no menu has been set yet.
    storeLatest(this.#menus, ++this.#revision, entries);
    this.#change();
  }

  async destroy(): Promise<void> {
    if (this.destroyed) return;
    // Set before the first await, so that a second call returns at once and later changes no
    // longer show the icon again.
    this.destroyed = true;
    for (const unlisten of this.#unlisten) unlisten();
    // Forgotten first, or a restarted helper would bring the icon back. The request to remove it
    // is sent only to a running helper, since `ask` would otherwise start one just for that.
    this.helper.forget(this.#key);
    if (this.helper.runs) await this.helper.ask('tray.remove', { tray: this.options.id });
  }

  get #key(): string {
    return `tray ${this.options.id}`;
  }

  #change(): void {
    if (this.destroyed) return;
    // The setters return nothing to wait for, so a failure can only be logged here.
    this.show().catch((error) => console.warn('[Tray] Could not update the tray icon:', messageOf(error)));
  }

  #handleClick({ revision, index }: Details): void {
    // A missing or unknown number finds no entry, and the click is ignored.
    const entry = this.#menus.get(Number(revision))?.[Number(index)];
    if (entry?.kind === 'item') entry.click?.();
  }
}

function fileDetails({
  title,
  message,
  buttonLabel,
  kind,
  multiple = false,
  startIn,
  ...rest
}: FileDialogOptions) {
  const filters = rest.filters ?? [];
  // Filters for png and jpg in one group give the pattern `*.png;*.jpg` and the extensions png and
  // jpg. A `*` in any filter empties the combined list.
  const extensions = filters.flatMap((filter) => filter.extensions);
  return {
    title,
    message,
    button: buttonLabel,
    kind,
    multiple,
    startIn: startIn && resolve(startIn),
    /** Windows lists the filters separately, macOS combines them. */
    filters: filters.map((filter) => ({
      name: filter.name,
      pattern: filter.extensions.map((extension) => `*.${extension}`).join(';'),
    })),
    extensions: extensions.includes('*') ? [] : extensions,
  };
}

const POWER_EVENTS: readonly PowerEvent[] = ['suspend', 'resume', 'shutdown', 'lock', 'unlock'];

/** The functions that are identical on Windows and macOS. */
export function desktopFunctionsOf(
  helper: DesktopHelper,
): Pick<Desktop, 'createTray' | 'chooseFiles' | 'showMessage' | 'notify' | 'onPower' | 'close'> {
  const notifications = new Map<number, (() => void) | undefined>();
  let lastNotification = 0;
  helper.listen('notification.click', ({ notification }) => notifications.get(Number(notification))?.());

  return {
    async createTray(options) {
      const tray = new HelperTray(helper, options);
      try {
        await tray.show();
      } catch (error) {
        // Removes the listeners and the lasting request, which would otherwise show the icon after
        // a restart. An error in this cleanup is dropped, so that the caller gets the original
        // one.
        await tray.destroy().catch(() => {});
        throw error;
      }
      return tray;
    },

    async chooseFiles(options) {
      const chosen = await helper.ask('choose', fileDetails(options), { waitsForUser: true });
      // An empty array passes this check and is returned as it is.
      if (Array.isArray(chosen) && chosen.every((path) => typeof path === 'string')) return chosen;
      throw new Error('The file dialog answered no paths');
    },

    async showMessage({ kind, title, message, buttons }) {
      const pressed = await helper.ask('message', { kind, title, message, buttons }, { waitsForUser: true });
      // An answer that is no valid index counts as the last button: with three buttons, both 7 and
      // null give 2.
      return typeof pressed === 'number' && buttons[pressed] !== undefined ? pressed : buttons.length - 1;
    },

    async notify({ title, body, click }) {
      const notification = ++lastNotification;
      // Stored before the request is sent, so that a click can already find its callback while the
      // answer is still on its way.
      storeLatest(notifications, notification, click);
      await helper.ask('notify', { notification, title, body });
    },

    onPower(listener, reasonToWait, unheard) {
      // There is one lasting request for all listeners: a later call replaces `reasonToWait`,
      // while its listener is added to the earlier ones.
      helper.keep('power', 'power', { reasonToWait }).catch((error) => {
        console.warn('[Desktop] Cannot follow power events:', messageOf(error));
        unheard?.();
      });
      return helper.listen('power', ({ state }) => {
        const event = POWER_EVENTS.find((name) => name === state);
        if (event) listener(event);
      });
    },

    close: () => helper.close(),
  };
}
