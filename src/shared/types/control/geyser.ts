import type { GeyserConfigHealth } from '../contract/network/geyser';
import type { Done, Route } from './route';

/** A tunnel through which the games of Bedrock players find Geyser. */
export interface NetherNetTunnel {
  /** Geyser registers itself with it. A secret: it goes into Geyser's configuration and nowhere else. */
  readonly token?: string;
}

interface GeyserPlace {
  readonly serverType: string;
  /** Null when players come without one. Absent while nobody knows: then the way that is set stays. */
  readonly tunnel?: NetherNetTunnel | null;
}

export interface GeyserRoutes {
  'POST /geyser/update': Route<Done, { readonly serverType?: string; readonly version?: string }>;
  /**
   * Has Geyser call the Java server where that listens, and let Bedrock players in on the given port. Answers the port
   * for them, and none where there is no Geyser to configure.
   */
  'POST /geyser/place': Route<{ readonly port?: number }, GeyserPlace & { readonly port?: number }>;
  /** Where Geyser lets Bedrock players in, whoever has set that. */
  'POST /geyser/port': Route<{ readonly port?: number }, Pick<GeyserPlace, 'serverType'>>;
  'POST /geyser/health': Route<GeyserConfigHealth, GeyserPlace>;
  /** The port is that of `server.properties` when nothing is said. */
  'POST /paper/geyser-first-setup': Route<Done, { readonly port?: number; readonly version?: string }>;
}
