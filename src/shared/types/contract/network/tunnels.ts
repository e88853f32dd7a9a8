import type { PlayitAgentRegion, PlayitCreationRegion } from '../../../rules/tunnel-regions';
import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { TunnelsSnapshot, TunnelType } from '../../tunnels';
import type { Request } from '../request';

/** `message` is for logs and peers that know no codes; the window puts the failure into words. */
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
        /** Empty when the service gave none. */
        readonly staticIp4: string;
        readonly portStart: number;
        readonly assignedDomain: string;
      };
    }
  | Refused;

/** A server that gets a tunnel. It leads to where this server listens, and is open exactly while players can play there. */
interface Receiver {
  readonly serverId: string;
  /** Players come through it from now on, and not through the one that they had before. */
  readonly isMain?: boolean;
}

interface NewTunnel {
  readonly tunnelType: TunnelType;
  readonly region?: PlayitCreationRegion;
}

/** Without a server, it belongs to nobody yet. */
export type TunnelWanted = NewTunnel &
  (
    | { readonly serverId?: undefined; readonly localPort: number; readonly serverName?: string }
    | (Receiver & {
        /** Where it leads to when nothing of the server listens for such a tunnel. */
        readonly localPort?: number;
        /** With it the creation can be cancelled. */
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
  /** The account already has as many agents as it may have: the user removes one there, and links once more. */
  readonly agent_over_limit: boolean;
  /** What `link-agent-to-vezorivarive` takes after that: it stands for the key, which stays with the host. */
  readonly agent_secret_key?: string;
}

export type KeyInstallation = { readonly success: true; readonly alreadyLinked?: true } | Refused;

export type AccountUnlink =
  { readonly success: true; readonly alreadyUnlinked?: true; readonly message?: string } | Refused;

/** How this computer reaches the tunnel service. */
export interface PlayitAgentSettings {
  readonly region: PlayitAgentRegion;
  readonly allowIpv6: boolean;
}

export interface PlayitAgentSettingsState extends PlayitAgentSettings {
  readonly ipv6Available: boolean;
  readonly effectiveAllowIpv6: boolean;
  readonly linked: boolean;
}

/** Exactly one of server and tunnel is named. */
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
  TUNNEL_START: Request<[{ readonly serverPort: number; readonly tunnelType: TunnelType }], TunnelCreation>;
  CREATE_TUNNEL: Request<[TunnelWanted], TunnelCreation>;
  /** Whatever exists of the tunnel already is deleted. */
  CANCEL_TUNNEL_CREATION: Request<[creationId: string], void>;
  /** Gives a server a tunnel that is there, and takes it from every other one. */
  LINK_TUNNEL: Request<[Receiver & { readonly tunnelId: string }], TunnelChange>;
  RENAME_TUNNEL: Request<[{ readonly tunnelId: string; readonly name: string }], TunnelChange>;
  GET_AGENT_DATA: Request<[], { readonly success: true }>;
  TOGGLE_TUNNEL: Request<[{ readonly tunnelId: string; readonly enable: boolean }], TunnelSwitch>;
  /** A key that opens the service's site as the guest account. */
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
    TunnelChange
  >;
  /** Without a code the user accepts this computer on the service's site, which opens in the browser. */
  LINK_PLAYIT_ACCOUNT: Request<[{ readonly accountSetupCode?: string }], AccountLink>;
  /** What the user accepts on the page that is open there has no effect any more. */
  CANCEL_PLAYIT_LINK: Request<[], void>;
  LINK_AGENT_TO_VEZORIVARIVE: Request<[{ readonly agentSecretKey: string }], KeyInstallation>;
  UNLINK_PLAYIT_ACCOUNT: Request<[], AccountUnlink>;
  GET_PLAYIT_STATUS_FEED: Request<[], PlainResult<{ readonly data: unknown }>>;
  /** The last lines of the agent. */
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
