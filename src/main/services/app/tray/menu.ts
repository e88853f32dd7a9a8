/*
 * Builds the entries of the tray menu from the servers as they are at that moment. Nothing here
 * touches the tray: the caller sets the returned list as the menu, and must build it again for a
 * change to show. One status is derived per server, which decides both the count and the list.
 */
import type { MenuEntry } from '../../../shell';
import { text } from '../../../texts';
import { createStatusIcon } from './status-icon';

/** What the tray menu needs to know about a server. */
export interface TrayServer {
  readonly id: string;
  readonly name: string;
  /** Undefined until this run of the application has checked the server's status. */
  readonly liveStatus?: string;
  /** The status in the server's record, used while there is no live status. */
  readonly recordedStatus?: string;
  readonly onlinePlayers?: number;
  /** "max-players" in the server's properties, if they were read. */
  readonly maxPlayersProperty?: string | number | boolean;
  readonly recordedMaxPlayers?: string | number;
}

export interface TrayActions {
  readonly openWindow: () => void;
  readonly openServer: (serverId: string) => void;
  readonly quit: () => void;
}

const MAX_NAME_LENGTH = 22;
const DEFAULT_MAX_PLAYERS = 20;

/**
 * A server without either status counts as offline and stays out of the menu.
 */
const statusOf = (server: TrayServer): string => server.liveStatus || server.recordedStatus || 'offline';

function shortName(name: string): string {
  // Spreading splits by code points, so a cut at 22 never halves an emoji.
  const characters = [...name];
  return characters.length > MAX_NAME_LENGTH ? `${characters.slice(0, MAX_NAME_LENGTH).join('')}...` : name;
}

function maxPlayersOf({ maxPlayersProperty: property, recordedMaxPlayers }: TrayServer): number {
  // The record counts only when the property was not read, and its 0 means unknown. A property of
  // "0" stays 0, while "many" becomes NaN and gives 20.
  if (property === undefined) return Number(recordedMaxPlayers) || DEFAULT_MAX_PLAYERS;
  if (typeof property === 'boolean') return DEFAULT_MAX_PLAYERS;
  const maximum = Number(property);
  return Number.isFinite(maximum) ? maximum : DEFAULT_MAX_PLAYERS;
}

export function trayMenu(
  servers: readonly TrayServer[],
  actions: TrayActions,
  options: { readonly iconPath: string; readonly platform: NodeJS.Platform },
): readonly MenuEntry[] {
  const online = servers.filter((server) => statusOf(server) === 'online').length;
  // Includes servers that are starting or stopping, so this list can have entries while `online`
  // is 0.
  const active = servers.filter((server) => statusOf(server) !== 'offline');
  const entries: MenuEntry[] = [
    {
      kind: 'item',
      label: text('main.tray.goToDashboard'),
      icon: options.iconPath,
      click: actions.openWindow,
    },
    { kind: 'separator' },
  ];
  if (online > 0) {
    const key = online === 1 ? 'main.tray.serversOnlineOne' : 'main.tray.serversOnlineOther';
    entries.push({ kind: 'item', label: text(key, { count: online }), enabled: false });
  }
  for (const server of active) {
    // The dot takes the live status alone, so a server listed because of its record has a grey
    // dot.
    entries.push({
      kind: 'item',
      label: `${shortName(server.name)}  (${server.onlinePlayers ?? 0}/${maxPlayersOf(server)})`,
      icon: createStatusIcon(server.liveStatus, 10),
      click: () => actions.openServer(server.id),
    });
  }
  if (active.length === 0) {
    entries.push({ kind: 'item', label: text('main.tray.noServersRunning'), enabled: false });
  }
  entries.push(
    { kind: 'separator' },
    {
      kind: 'item',
      label: text('main.tray.quit'),
      shortcut: options.platform === 'darwin' ? 'Cmd+Q' : 'Ctrl+Q',
      click: actions.quit,
    },
  );
  return entries;
}
