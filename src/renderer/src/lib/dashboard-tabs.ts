import type { ServerRecord } from '#shared/types/server-record';

/** The names of the dashboard's tabs, as routes and other screens use them. */
export type ServerDashboardTab =
  | 'performance'
  | 'console'
  | 'players'
  | 'backups'
  | 'scheduler'
  | 'multi-host'
  | 'mods'
  | 'tunnels'
  | 'settings';

/** The props of every tab's screen. */
export interface TabProps {
  readonly server: ServerRecord;
  /** The tabs that this server has. */
  readonly tabs: readonly ServerDashboardTab[];
  readonly openTab: (tab: ServerDashboardTab) => void;
}
