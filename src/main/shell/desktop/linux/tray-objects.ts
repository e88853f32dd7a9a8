/*
 * Publishes a tray icon and its menu on a bus, for panels to read and click. Neither object holds
 * a copy of the changing data: the pictures and tooltip are read from the look, and the rows and
 * revision from the menu, at the moment a panel asks. A change is therefore made in the look or
 * the menu first, and announced through the returned functions afterwards, upon which the panel
 * reads again.
 */
import type { Variant } from 'dbus-next';
import { type BusConnection, runLater } from './bus';
import type { TrayMenu } from './menu';
import type { Pixmap } from './pictures';

/*
 * The icon and the menu as D-Bus objects that panels read and call. Names and signatures follow the
 * StatusNotifierItem and DBusMenu protocols.
 */

export const ITEM_PATH = '/StatusNotifierItem';
export const MENU_PATH = '/MenuBar';

const readable = (signature: string) => ({ signature, access: 'read' as const });

/**
 * The tooltip and the pixmaps are writable because they may change while the icon is shown. The
 * other fields are fixed: most are copied when the icon is offered.
 */
export interface TrayLook {
  readonly id: string;
  readonly title: string;
  readonly click?: () => void;
  tooltip: string;
  pixmaps: readonly Pixmap[];
}

/** Notifies the panels of changes. */
export interface TrayObjects {
  iconChanged(): void;
  tooltipChanged(): void;
  menuChanged(): void;
}

type Properties = Readonly<Record<string, Variant>>;

function offerIcon(bus: BusConnection, look: TrayLook) {
  class Item extends bus.library.interface.Interface {
    readonly Category = 'ApplicationStatus';
    readonly Id = look.id;
    readonly Title = look.title;
    readonly Status = 'Active';
    readonly WindowId = 0;
    readonly IconThemePath = '';
    readonly IconName = '';
    readonly OverlayIconName = '';
    readonly OverlayIconPixmap = [];
    readonly AttentionIconName = '';
    readonly AttentionIconPixmap = [];
    readonly AttentionMovieName = '';
    /** Without a click handler, a click on the icon opens the menu. */
    readonly ItemIsMenu = !look.click;
    readonly Menu = MENU_PATH;
    /**
     * A getter, so that a panel that reads again after NewIcon gets the current pictures.
     */
    get IconPixmap() {
      return look.pixmaps;
    }
    get ToolTip() {
      // An empty tooltip falls back to the title. The first two values, an icon name and pictures,
      // stay empty.
      return ['', [], look.tooltip || look.title, ''];
    }
    Activate() {
      runLater(look.click);
    }
    // Required by the protocol, but without function here.
    ContextMenu() {}
    SecondaryActivate() {}
    Scroll() {}
    /**
     * Calling one of these methods sends the signal, with the returned value as its body. The
     * first three have no body.
     */
    NewTitle() {}
    NewIcon() {}
    NewToolTip() {}
    NewStatus() {
      return this.Status;
    }
  }
  Item.configureMembers({
    properties: {
      Category: readable('s'),
      Id: readable('s'),
      Title: readable('s'),
      Status: readable('s'),
      WindowId: readable('i'),
      IconThemePath: readable('s'),
      IconName: readable('s'),
      IconPixmap: readable('a(iiay)'),
      OverlayIconName: readable('s'),
      OverlayIconPixmap: readable('a(iiay)'),
      AttentionIconName: readable('s'),
      AttentionIconPixmap: readable('a(iiay)'),
      AttentionMovieName: readable('s'),
      ToolTip: readable('(sa(iiay)ss)'),
      ItemIsMenu: readable('b'),
      Menu: readable('o'),
    },
    methods: {
      Activate: { inSignature: 'ii' },
      ContextMenu: { inSignature: 'ii' },
      SecondaryActivate: { inSignature: 'ii' },
      Scroll: { inSignature: 'is' },
    },
    signals: {
      NewTitle: { signature: '' },
      NewIcon: { signature: '' },
      NewToolTip: { signature: '' },
      NewStatus: { signature: 's' },
    },
  });
  const item = new Item('org.kde.StatusNotifierItem');
  bus.offer(ITEM_PATH, item);
  return item;
}

/**
 * Serves a flat menu: the root has the id 0, and all rows are its direct children. Row ids start
 * at 1, so they never collide with the root.
 */
function offerMenu(bus: BusConnection, menu: TrayMenu) {
  const { Variant, DBusError, interface: dbus } = bus.library;
  /** The revision of the menu that the panel has read. */
  let panelRevision = 0;

  // Collects the properties of one entry; an empty list of names asks for all of them. An id that
  // is neither the root nor a current row yields no properties, which happens when a panel still
  // asks for rows of an older menu.
  const propertiesOf = (id: number, names: readonly string[]): Properties => {
    const look = menu.rows.find((row) => row.id === id)?.look;
    const all: Record<string, Variant> = {};
    if (id === 0) all['children-display'] = new Variant('s', 'submenu');
    if (look?.separator) all['type'] = new Variant('s', 'separator');
    // A single underscore would underline the next letter, so it is doubled.
    if (look?.label !== undefined) all['label'] = new Variant('s', look.label.replaceAll('_', '__'));
    if (look?.enabled !== undefined) all['enabled'] = new Variant('b', look.enabled);
    // The protocol expects a list of key combinations, so the single one is wrapped: Ctrl+Q
    // becomes [['Control', 'Q']].
    if (look?.shortcut) all['shortcut'] = new Variant('aas', [look.shortcut]);
    if (look?.icon) all['icon-data'] = new Variant('ay', look.icon);
    if (names.length === 0) return all;
    return Object.fromEntries(Object.entries(all).filter(([name]) => names.includes(name)));
  };

  class Menu extends dbus.Interface {
    readonly Version = 3;
    readonly TextDirection = 'ltr';
    readonly Status = 'normal';
    readonly IconThemePath = [];
    GetLayout(parent: number, depth: number, names: readonly string[]) {
      // Remembers what the panel has now seen, for AboutToShow to compare.
      panelRevision = menu.revision;
      // Only the root has children, and a depth of 0 asks for the entry without them.
      const rows = parent === 0 && depth !== 0 ? menu.rows : [];
      const children = rows.map(({ id }) => new Variant('(ia{sv}av)', [id, propertiesOf(id, names), []]));
      return [panelRevision, [parent, propertiesOf(parent, names), children]];
    }
    GetGroupProperties(ids: readonly number[], names: readonly string[]) {
      // An empty list of ids stands for all rows.
      const asked = ids.length ? ids : menu.rows.map((row) => row.id);
      return asked.map((id) => [id, propertiesOf(id, names)]);
    }
    GetProperty(id: number, name: string) {
      // An unknown id and a property that the entry lacks both end in the error below, since a
      // D-Bus method can't answer with undefined.
      const value = propertiesOf(id, [name])[name];
      if (!value) throw new DBusError('com.canonical.dbusmenu.Error', `Entry ${id} has no ${name}`);
      return value;
    }
    Event(id: number, event: string) {
      // Panels also report events such as hovering or opening, which have no effect here.
      if (event === 'clicked') menu.click(id);
    }
    EventGroup(events: readonly (readonly [number, string])[]) {
      for (const [id, event] of events) this.Event(id, event);
      // The answer lists ids that were not found. It stays empty even for old ids, whose clicks
      // may still be remembered by the menu.
      return [];
    }
    /** Returns true when the panel must read the menu again. */
    AboutToShow() {
      // The panel's revision starts at 0 and the menu's at 1, so this is true until the layout has
      // been read for the first time.
      return panelRevision !== menu.revision;
    }
    AboutToShowGroup(ids: readonly number[]) {
      // There is one revision for the whole menu, so either all the ids need an update or none.
      return [this.AboutToShow() ? ids : [], []];
    }
    LayoutUpdated() {
      // The 0 is the root: the panel should read the entire layout again, as a change gives new
      // ids to all rows.
      return [menu.revision, 0];
    }
  }
  Menu.configureMembers({
    properties: {
      Version: readable('u'),
      TextDirection: readable('s'),
      Status: readable('s'),
      IconThemePath: readable('as'),
    },
    methods: {
      GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)' },
      GetGroupProperties: { inSignature: 'aias', outSignature: 'a(ia{sv})' },
      GetProperty: { inSignature: 'is', outSignature: 'v' },
      Event: { inSignature: 'isvu' },
      EventGroup: { inSignature: 'a(isvu)', outSignature: 'ai' },
      AboutToShow: { inSignature: 'i', outSignature: 'b' },
      AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai' },
    },
    signals: { LayoutUpdated: { signature: 'ui' } },
  });
  const object = new Menu('com.canonical.dbusmenu');
  bus.offer(MENU_PATH, object);
  return object;
}

/** Exports the icon and its menu on a bus. */
export function offerTray(bus: BusConnection, look: TrayLook, menu: TrayMenu): TrayObjects {
  const item = offerIcon(bus, look);
  const list = offerMenu(bus, menu);
  return {
    iconChanged: () => item.NewIcon(),
    tooltipChanged: () => item.NewToolTip(),
    menuChanged: () => list.LayoutUpdated(),
  };
}
