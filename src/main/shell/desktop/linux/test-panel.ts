/*
 * Plays the part of a desktop panel on a test bus. It owns the watcher name, so tray icons
 * register with it, and it then calls the icon and menu objects of the latest registered item as a
 * real panel would. Variants are unwrapped before they are returned, so that tests can compare
 * plain values.
 */
import type { Variant } from 'dbus-next';
import type { BusConnection } from './bus';
import { serve, type TestBus } from './stand-ins';

const WATCHER = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};

/** A minimal panel for tests: registers icons, reads them and their menus, and clicks. */
export class Panel {
  /**
   * Bus names of the registered icons, oldest first. Calls go to the last one, so an icon must
   * have registered before any of them.
   */
  readonly items: string[] = [];
  readonly heard: string[] = [];

  private constructor(readonly connection: BusConnection) {}

  static async open(bus: TestBus, hasHost = true): Promise<Panel> {
    const panel = new Panel(await bus.connect());
    // With hasHost false, the watcher exists but says that nothing displays the icons.
    await serve(panel.connection, WATCHER, {
      properties: { IsStatusNotifierHostRegistered: ['b', hasHost] },
      methods: {
        RegisterStatusNotifierItem: ['s', '', (item: string) => void panel.items.push(item)],
      },
    });
    return panel;
  }

  async #call(path: string, id: string, member: string, signature: string, ...body: unknown[]) {
    const name = this.items.at(-1) ?? '';
    return this.connection.call({ name, path, interface: id, member, signature, body });
  }

  async icon(): Promise<Record<string, unknown>> {
    const [all] = await this.#call(
      '/StatusNotifierItem',
      'org.freedesktop.DBus.Properties',
      'GetAll',
      's',
      'org.kde.StatusNotifierItem',
    );
    return Object.fromEntries(
      Object.entries(all as Record<string, Variant>).map(([key, { value }]) => [key, value]),
    );
  }

  activate() {
    return this.#call('/StatusNotifierItem', 'org.kde.StatusNotifierItem', 'Activate', 'ii', 10, 10);
  }

  /** The rows of the menu, each with its id. */
  async menu(): Promise<readonly Record<string, unknown>[]> {
    // Asks from the root (0), without a depth limit (-1), for all properties (empty list).
    const layout = await this.#call('/MenuBar', 'com.canonical.dbusmenu', 'GetLayout', 'iias', 0, -1, []);
    // Skips the revision, and the id and properties of the root; only its children are the rows.
    const [, [, , rows]] = layout as [
      number,
      [number, unknown, Variant<[number, Record<string, Variant>]>[]],
    ];
    return rows.map(({ value: [id, properties] }) => ({
      id,
      ...Object.fromEntries(Object.entries(properties).map(([key, { value }]) => [key, value])),
    }));
  }

  click(id: unknown) {
    const { Variant } = this.connection.library;
    // The signature of Event demands a data value and a time, though the menu served by this
    // program reads neither.
    const nothing = new Variant('s', '');
    return this.#call('/MenuBar', 'com.canonical.dbusmenu', 'Event', 'isvu', id, 'clicked', nothing, 0);
  }

  /** Records the signals of the icon and its menu. */
  async listen(): Promise<void> {
    // The name is read once, so icons that register later are not heard.
    const name = this.items.at(-1) ?? '';
    for (const [id, member] of [
      ['org.kde.StatusNotifierItem', 'NewIcon'],
      ['org.kde.StatusNotifierItem', 'NewToolTip'],
      ['com.canonical.dbusmenu', 'LayoutUpdated'],
    ] as const) {
      await this.connection.onSignal({ name, interface: id, member }, () => this.heard.push(member));
    }
  }
}
