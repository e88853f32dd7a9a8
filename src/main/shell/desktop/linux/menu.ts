import { messageOf } from '#node/errors';
import type { MenuEntry, PixelImage } from '../../types';
import { runLater } from './bus';
import { menuIcon } from './pictures';

/** Clicks that are remembered, because the user may have an older version of the menu open. */
const REMEMBERED_CLICKS = 500;

/** The visible properties of a menu entry. */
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

/** The key names of D-Bus menus, where they differ. */
const KEYS: Readonly<Record<string, string>> = { Ctrl: 'Control', Cmd: 'Super' };

/**
 * The tray's menu. All rows get new ids when an entry changes, so that a click in an older open menu never
 * triggers another entry.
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

  /** Replaces the entries. Returns whether the visible menu has changed. */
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
    runLater(this.#clicks.get(id));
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
    // A missing icon must not prevent the menu.
    const drawn =
      this.#icons.get(icon) ??
      menuIcon(icon).catch((error) => {
        console.warn('[Desktop] Could not load a menu icon:', messageOf(error));
        return undefined;
      });
    this.#icons.set(icon, drawn);
    return drawn;
  }
}
