import type { Failure } from '../texts/failures';

/** The kind of traffic. */
export type TunnelType =
  | 'minecraft-java'
  /** A plain UDP port for old versions of the Bedrock Dedicated Server. */
  | 'minecraft-bedrock'
  /** Current Bedrock games connecting to Geyser. */
  | 'nethernet'
  | 'mc-simple-voice-chat'
  | 'raw-tcp'
  | 'raw-tcp-udp';

/** When the tunnel service will delete a tunnel, in the service's format. */
export interface TunnelExpiry {
  readonly disableAt?: string | null;
  readonly removeAt?: string | null;
}

/** A tunnel of the user's account at the tunnel service. */
export interface TunnelInfo {
  readonly tunnelId: string;
  readonly name: string | null;
  /** Absent or an unknown name for kinds that this application does not support. */
  readonly tunnelType?: TunnelType;
  /** The target port on this computer. */
  readonly localPort: number;
  readonly status: 'enabled' | 'disabled' | 'unknown';
  readonly region: string | null;
  /** The target region of a running move. */
  readonly pendingRegion: string | null;
  readonly regionChangeError: Failure | null;
  /** The public address; a new tunnel has none yet. */
  readonly ipv4: string | null;
  readonly portStart: number | null;
  readonly domain: string | null;
  readonly disabledReason: string | null;
  readonly expireNotice: TunnelExpiry | null;
  /**
   * The server that currently receives the tunnel's players. Other servers with the same tunnel cannot be reached
   * through it.
   */
  readonly openFor?: string;
}

/** The number of tunnels with one protocol, and the account's limit. */
export interface TunnelQuota {
  readonly allowed: number;
  readonly claimed: number;
}

/** The known data of the account at the tunnel service. Absent fields are not known yet. */
export interface TunnelGlobalMeta {
  /** This computer's agent; another account has another one. */
  readonly agentId?: string;
  /** In the service's words, such as "guest", or "unlinked" when this computer has no account there. */
  readonly accountStatus?: string;
  /** This computer has the key of an account, which may still be unknown because the service has not answered yet. */
  readonly hasKey?: boolean;
  readonly agentType?: string;
  readonly connectionState?: 'online' | 'reconnecting' | 'offline';
  /** Why this computer's agent does not run. */
  readonly agentFailure?: Failure;
  /** Whether the account can choose the regions of its tunnels. */
  readonly hasPremium?: boolean;
  readonly tcpAlloc?: TunnelQuota;
  readonly udpAlloc?: TunnelQuota;
}

export interface TunnelsSnapshot {
  readonly tunnels: readonly TunnelInfo[];
  readonly meta: TunnelGlobalMeta;
}

/**
 * The tunnels that the user has chosen for a new server: none, one for all players, or one for each kind of player,
 * where null means a new one.
 */
export type TunnelSelection =
  | 'NONE'
  | (string & {})
  | {
      readonly javaTunnelId?: string | null;
      readonly bedrockTunnelId?: string | null;
      /** The same as "NONE". */
      readonly startWithoutTunnel?: boolean;
    };
