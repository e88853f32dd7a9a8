/** The tabs of a server's dashboard in the order they are shown. */
export const DASHBOARD_TAB_IDS = [
  'performance',
  'console',
  'players',
  'backups',
  'scheduler',
  'multi-host',
  'mods',
  'tunnels',
  'settings',
  'server-files',
] as const;

export type ServerDashboardTab = (typeof DASHBOARD_TAB_IDS)[number];

export const isServerDashboardTab = (value: unknown): value is ServerDashboardTab =>
  (DASHBOARD_TAB_IDS as readonly unknown[]).includes(value);
