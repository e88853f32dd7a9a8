import {
  Archive,
  CalendarClock,
  ChartLine,
  type LucideIcon,
  Package,
  Server,
  Settings,
  SquareTerminal,
  Users,
  Wifi,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { SERVER_KINDS, type ServerKind, serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import type { ServerDashboardTab, TabProps } from '../../../lib/dashboard-tabs';
import { loadLater } from '../../../lib/load-later';

interface DashboardTab {
  readonly id: ServerDashboardTab;
  readonly label:
    | 'sidebar.performance'
    | 'sidebar.console'
    | 'sidebar.players'
    | 'sidebar.backups'
    | 'sidebar.scheduler'
    | 'sidebar.multiHost'
    | 'sidebar.mods'
    | 'sidebar.pluginsAndMods'
    | 'sidebar.tunnels'
    | 'sidebar.settings';
  readonly icon: LucideIcon;
  /** Opens the tab together with Alt or Ctrl. */
  readonly digit?: number;
  /** The kinds of server that have the tab; all if omitted. */
  readonly isFor?: (kind: ServerKind | undefined) => boolean;
  /** Loaded when the tab is first opened. The screen fills the tab and scrolls its own content. */
  readonly Screen: ComponentType<TabProps>;
}

/** Named "Mods" or "Plugins", depending on the server. */
const MODS_TAB = {
  id: 'mods',
  icon: Package,
  digit: 7,
  Screen: loadLater(async () => (await import('./mods/ModsManagement')).ModsManagement),
} as const;

const TUNNELS_TAB = {
  id: 'tunnels',
  label: 'sidebar.tunnels',
  icon: Wifi,
  Screen: loadLater(
    async () => (await import('../../network/tab/ServerTunnelsManagement')).ServerTunnelsManagement,
  ),
} as const;

/** All tabs of the dashboard, in their order. Add new tabs here. */
const DASHBOARD_TABS: readonly [DashboardTab, ...DashboardTab[]] = [
  {
    id: 'performance',
    label: 'sidebar.performance',
    icon: ChartLine,
    digit: 1,
    Screen: loadLater(async () => (await import('./performance/PerformanceGraphs')).PerformanceGraphs),
  },
  {
    id: 'console',
    label: 'sidebar.console',
    icon: SquareTerminal,
    digit: 2,
    Screen: loadLater(async () => (await import('./console/LogsManagement')).LogsManagement),
  },
  {
    id: 'players',
    label: 'sidebar.players',
    icon: Users,
    digit: 3,
    Screen: loadLater(async () => (await import('./players/PlayersManagement')).PlayersManagement),
  },
  {
    id: 'backups',
    label: 'sidebar.backups',
    icon: Archive,
    digit: 4,
    Screen: loadLater(async () => (await import('./backups/BackupManagement')).BackupManagement),
  },
  {
    id: 'scheduler',
    label: 'sidebar.scheduler',
    icon: CalendarClock,
    digit: 5,
    Screen: loadLater(async () => (await import('./tasks/SchedulerManagement')).SchedulerManagement),
  },
  {
    id: 'multi-host',
    label: 'sidebar.multiHost',
    icon: Server,
    digit: 6,
    Screen: loadLater(async () => (await import('../../online/shared-world/MultiHostLogin')).MultiHostLogin),
  },
  { ...MODS_TAB, label: 'sidebar.pluginsAndMods', isFor: (kind) => kind?.content === 'plugins' },
  {
    ...MODS_TAB,
    label: 'sidebar.mods',
    isFor: (kind) => kind !== SERVER_KINDS.bedrock && kind?.content !== 'plugins',
  },
  // Bedrock servers have no mods, so this tab takes over their digit.
  { ...TUNNELS_TAB, digit: 7, isFor: (kind) => kind === SERVER_KINDS.bedrock },
  { ...TUNNELS_TAB, isFor: (kind) => kind !== SERVER_KINDS.bedrock },
  {
    id: 'settings',
    label: 'sidebar.settings',
    icon: Settings,
    digit: 8,
    Screen: loadLater(async () => (await import('./settings/ServerSettings')).ServerSettings),
  },
];

export const tabsOf = ({ serverType }: ServerRecord): readonly DashboardTab[] =>
  DASHBOARD_TABS.filter(({ isFor }) => isFor?.(serverKindOf(serverType)) ?? true);

/** The tab with this id, or the first tab if the server does not have it. */
export const tabOf = (server: ServerRecord, id: ServerDashboardTab | undefined): DashboardTab =>
  tabsOf(server).find((tab) => tab.id === id) ?? DASHBOARD_TABS[0];

/** The tab named by a route; undefined for an unknown one. "logs" is the former name of the console. */
export const tabOfRoute = (asked: string | null): ServerDashboardTab | undefined =>
  DASHBOARD_TABS.find(({ id }) => id === (asked === 'logs' ? 'console' : asked))?.id;
