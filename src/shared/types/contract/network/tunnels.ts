import type { PlayitAgentRegion, PlayitCreationRegion } from '../../../rules/tunnel-regions';
import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { TunnelsSnapshot, TunnelType } from '../../tunnels';
import type { Request } from '../request';

/** `message` is for logs and for other members' applications without the codes; the window translates the failure. */
interface Refused {
  readonly success: false;
  readonly message: string;
  readonly failure?: Failure;
}

export type TunnelCreation =
  | {
      readonly success: true;
      readonly message: string;
      readonly data: {
        readonly tunnelId: string;
        /** Empty when the service has assigned none. */
        readonly staticIp4: string;
        readonly portStart: number;
        readonly assignedDomain: string;
      };
    }
  | Refused;

/** A server that receives a tunnel. The tunnel leads to the server's port, and is open only while players can join. */
interface Receiver {
  readonly serverId: string;
  /** Makes it the main tunnel instead of the present one. */
  readonly isMain?: boolean;
}

interface NewTunnel {
  readonly tunnelType: TunnelType;
  readonly region?: PlayitCreationRegion;
}

/** Without a server, the tunnel is not assigned yet. */
export type TunnelWanted = NewTunnel &
  (
    | { readonly serverId?: undefined; readonly localPort: number; readonly serverName?: string }
    | (Receiver & {
        /** The local port to use when the server has no suitable one. */
        readonly localPort?: number;
        /** Needed to cancel the creation. */
        readonly creationId?: string;
      })
  );

export type TunnelChange = { readonly success: true; readonly message?: string } | Refused;

export type TunnelSwitch =
  | { readonly success: boolean; readonly tunnelId: string; readonly enabled: boolean }
  | {
      readonly success: false;
      readonly error: string;
      readonly failure?: Failure;
      readonly tunnelId: string;
      readonly enabled: boolean;
    };

export interface AccountLink {
  readonly success: boolean;
  readonly message: string;
  readonly failure?: Failure;
  /** The account has reached its limit of agents: the user must remove one on the service's website and link again. */
  readonly agent_over_limit: boolean;
  /** A reference to the key for a repeated `link-agent-to-vezorivarive`; the key itself stays in the host. */
  readonly agent_secret_key?: string;
}

export type KeyInstallation = { readonly success: true; readonly alreadyLinked?: true } | Refused;

export type AccountUnlink =
  { readonly success: true; readonly alreadyUnlinked?: true; readonly message?: string } | Refused;

/** How this computer connects to the tunnel service. */
export interface PlayitAgentSettings {
  readonly region: PlayitAgentRegion;
  readonly allowIpv6: boolean;
}

export interface PlayitAgentSettingsState extends PlayitAgentSettings {
  readonly ipv6Available: boolean;
  readonly effectiveAllowIpv6: boolean;
  readonly linked: boolean;
}

/** Exactly one of server and tunnel is set. */
export interface RegionChange {
  readonly region: PlayitCreationRegion;
  readonly allowPortChange: boolean;
  readonly serverId?: string;
  readonly tunnelId?: string;
}

export interface TunnelRegionResult {
  readonly tunnelId: string;
  readonly success: boolean;
  readonly error?: string;
  readonly failure?: Failure;
}

export interface TunnelRequests {
  /** Creates a tunnel for a port, like `CREATE_TUNNEL` without a server. */
  TUNNEL_START: Request<[{ readonly serverPort: number; readonly tunnelType: TunnelType }], TunnelCreation>;
  CREATE_TUNNEL: Request<[TunnelWanted], TunnelCreation>;
  /** Also deletes a tunnel that was already created. */
  CANCEL_TUNNEL_CREATION: Request<[creationId: string], void>;
  /** Assigns an existing tunnel to a server, and removes it from all others. */
  LINK_TUNNEL: Request<[Receiver & { readonly tunnelId: string }], TunnelChange>;
  RENAME_TUNNEL: Request<[{ readonly tunnelId: string; readonly name: string }], TunnelChange>;
  /** Reads the account and its tunnels again, which the window receives with `TUNNELS_UPDATED`. */
  GET_AGENT_DATA: Request<[], { readonly success: true }>;
  TOGGLE_TUNNEL: Request<[{ readonly tunnelId: string; readonly enable: boolean }], TunnelSwitch>;
  /** A key that signs the guest account in on the service's website. */
  LOGIN_GUEST: Request<[], string>;
  DELETE_TUNNEL: Request<[tunnelId: string], TunnelChange>;
  UPDATE_TUNNEL_PORT: Request<
    [
      {
        readonly tunnelId: string;
        readonly newPort: number;
        readonly tunnelType?: TunnelType;
        readonly enable?: boolean;
      },
    ],
    /** `serverToRestart` is the id of a running server that gets the new port at its next start. */
    TunnelChange & { readonly serverToRestart?: string }
  >;
  /** Without a code, opens the service's website in the browser, where the user accepts this computer. */
  LINK_PLAYIT_ACCOUNT: Request<[{ readonly accountSetupCode?: string }], AccountLink>;
  /** Ignores a later confirmation on the open page. */
  CANCEL_PLAYIT_LINK: Request<[], void>;
  LINK_AGENT_TO_VEZORIVARIVE: Request<[{ readonly agentSecretKey: string }], KeyInstallation>;
  UNLINK_PLAYIT_ACCOUNT: Request<[], AccountUnlink>;
  GET_PLAYIT_STATUS_FEED: Request<[], PlainResult<{ readonly data: unknown }>>;
  /** The latest log lines of the agent. */
  GET_LOGS: Request<[], readonly string[]>;
  PLAYIT_AGENT_SETTINGS_GET: Request<[], PlayitAgentSettingsState>;
  PLAYIT_AGENT_SETTINGS_SET: Request<[PlayitAgentSettings], PlayitAgentSettingsState>;
  PLAYIT_TUNNEL_REGION_SET: Request<[RegionChange], readonly TunnelRegionResult[]>;
}

export interface TunnelEvents {
  TUNNELS_UPDATED: [TunnelsSnapshot];
  /** The service has refused this computer's key. */
  PLAYIT_AGENT_INVALIDATED: [{ readonly reason: string }];
}
