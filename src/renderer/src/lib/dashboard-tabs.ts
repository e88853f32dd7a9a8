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
