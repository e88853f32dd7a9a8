import type { GeyserConfigHealth } from '../contract/network/geyser';
import type { Done, Route } from './route';

/** A tunnel through which Bedrock games find Geyser. */
export interface NetherNetTunnel {
  /** Geyser's secret for its registration. It must be stored only in Geyser's configuration. */
  readonly token?: string;
}

export interface GeyserConnections {
  /** The port for Bedrock players. */
  readonly port?: number;
  /** The secret of the tunnel that Geyser uses. */
  readonly token?: string;
}

interface GeyserPlace {
  readonly serverType: string;
  /** Null: players connect without a tunnel. Absent: unknown, so the current settings stay. */
  readonly tunnel?: NetherNetTunnel | null;
}

export interface GeyserRoutes {
  'POST /geyser/update': Route<Done, { readonly serverType?: string; readonly version?: string }>;
  /**
   * Sets the Java server's port in Geyser's configuration, and the way in which Bedrock players connect. Returns the
   * port for Bedrock players, or none without a configurable Geyser.
   */
  'POST /geyser/place': Route<{ readonly port?: number }, GeyserPlace & { readonly port?: number }>;
  /** How Bedrock players connect according to Geyser's current configuration. */
  'POST /geyser/connections': Route<GeyserConnections, Pick<GeyserPlace, 'serverType'>>;
  'POST /geyser/health': Route<GeyserConfigHealth, GeyserPlace>;
  /** The default is the port in `server.properties`. */
  'POST /paper/geyser-first-setup': Route<Done, { readonly port?: number; readonly version?: string }>;
}
