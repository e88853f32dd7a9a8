import type { Done, Route } from './route';

export interface GeyserRoutes {
  'POST /geyser/update': Route<Done, { readonly serverType?: string; readonly version?: string }>;
  /** The port is that of `server.properties` when nothing is said. */
  'POST /paper/geyser-first-setup': Route<Done, { readonly port?: number; readonly version?: string }>;
}
