/** The screens of the window. The first three are shown beside the rail, the others fill the window. */
export const ROUTES = {
  home: '/',
  dashboard: '/dashboard',
  publicServers: '/servers/search',
  setup: '/setup',
  serverStartup: '/server-startup',
} as const;
