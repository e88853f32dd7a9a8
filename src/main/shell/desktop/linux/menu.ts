import { messageOf } from '#node/errors';
import type { MenuEntry, PixelImage } from '../../types';
import { react } from './bus';
import { menuIcon } from './pictures';

/** A menu open on the screen may be a few versions old; its entries still do what they say. */
const REMEMBERED_CLICKS = 500;

/** What a panel shows of an entry; nothing but `separator` for a line. */
export interface MenuLook {
  readonly separator: boolean;
  readonly label?: string;
  readonly enabled?: boolean;
  readonly shortcut?: readonly string[];
  /** A PNG file. */
  readonly icon?: Buffer;
}

export interface MenuRow {
  readonly id: number;
  readonly look: MenuLook;
}

/** The names that panels have for keys; all others they know by the same name. */
const KEYS: Readonly<Record<string, string>> = { Ctrl: 'Control', Cmd: 'Super' };

/**
 * The menu of the tray. Its rows get new numbers whenever something in them changes, so that a click in a menu that
 * was opened before never lands on another entry.
 */
export class TrayMenu {
  readonly #icons = new Map<string, Promise<Buffer | undefined>>();
  readonly #clicks = new Map<number, () => void>();
  #rows: readonly MenuRow[] = [];
  #revision = 1;
  #lastId = 0;

  get rows(): readonly MenuRow[] {
    return this.#rows;
  }

  get revision(): number {
    return this.#revision;
  }

  /** Takes the entries over. Answers whether the menu looks different now. */
  async set(entries: readonly MenuEntry[]): Promise<boolean> {
    const looks = await Promise.all(entries.map((entry) => this.#lookOf(entry)));
    const changed = JSON.stringify(looks) !== JSON.stringify(this.#rows.map((row) => row.look));
    if (changed) {
      this.#rows = looks.map((look) => ({ id: ++this.#lastId, look }));
      this.#revision++;
    }
    this.#rows.forEach(({ id }, index) => {
      const entry = entries[index];
      if (entry?.kind === 'item' && entry.click) this.#clicks.set(id, entry.click);
      else this.#clicks.delete(id);
    });
    for (const id of [...this.#clicks.keys()].slice(0, -REMEMBERED_CLICKS)) this.#clicks.delete(id);
    return changed;
  }

  click(id: number): void {
    react(this.#clicks.get(id));
  }

  async #lookOf(entry: MenuEntry): Promise<MenuLook> {
    if (entry.kind === 'separator') return { separator: true };
    return {
      separator: false,
      label: entry.label,
      enabled: entry.enabled ?? true,
      shortcut: entry.shortcut?.split('+').map((key) => KEYS[key] ?? key),
      icon: await this.#iconOf(entry.icon),
    };
  }

  #iconOf(icon: string | PixelImage | undefined): Promise<Buffer | undefined> | undefined {
    if (typeof icon !== 'string') return icon && menuIcon(icon);
    // An entry without its icon is worth more than no menu.
    const drawn =
      this.#icons.get(icon) ??
      menuIcon(icon).catch((error) => {
        console.warn('[Desktop] A menu icon cannot be shown:', messageOf(error));
        return undefined;
      });
    this.#icons.set(icon, drawn);
    return drawn;
  }
}
