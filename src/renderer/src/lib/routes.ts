/** The screens of the window. The first two stand beside the rail, the others fill the window. */
export const ROUTES = {
  home: '/',
  dashboard: '/dashboard',
  setup: '/setup',
  serverStartup: '/server-startup',
} as const;
