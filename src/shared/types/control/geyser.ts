import type { Done, Route } from './route';

export interface GeyserRoutes {
  'POST /geyser/update': Route<Done, { readonly serverType?: string; readonly version?: string }>;
  /**
   * Has Geyser call the Java server where that listens, and let Bedrock players in on the given port. Answers the port
   * for them, and none where there is no Geyser to configure.
   */
  'POST /geyser/port': Route<
    { readonly port?: number },
    { readonly serverType: string; readonly port?: number }
  >;
  /** The port is that of `server.properties` when nothing is said. */
  'POST /paper/geyser-first-setup': Route<Done, { readonly port?: number; readonly version?: string }>;
}
