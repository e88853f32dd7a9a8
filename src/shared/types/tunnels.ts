import type { Failure } from '../texts/failures';

/** What a tunnel carries. */
export type TunnelType =
  | 'minecraft-java'
  /** A plain UDP port, as a Bedrock Dedicated Server of old versions needs it. */
  | 'minecraft-bedrock'
  /** Bedrock players of today, on the way to Geyser. */
  | 'nethernet'
  | 'mc-simple-voice-chat'
  | 'raw-tcp'
  | 'raw-tcp-udp';

/** When the tunnel service will take a tunnel away, as it wrote it. */
export interface TunnelExpiry {
  readonly disableAt?: string | null;
  readonly removeAt?: string | null;
}

/** A tunnel of the user's account at the tunnel service. */
export interface TunnelInfo {
  readonly tunnelId: string;
  readonly name: string | null;
  /** Absent, or of another name, for kinds that this application does not know. */
  readonly tunnelType?: TunnelType;
  /** Where it leads to on this computer. */
  readonly localPort: number;
  readonly status: 'enabled' | 'disabled' | 'unknown';
  readonly region: string | null;
  /** Where it is being moved to. */
  readonly pendingRegion: string | null;
  readonly regionChangeError: Failure | null;
  /** Its public address; a new tunnel has none yet. */
  readonly ipv4: string | null;
  readonly portStart: number | null;
  readonly domain: string | null;
  readonly disabledReason: string | null;
  readonly expireNotice: TunnelExpiry | null;
  /** The server whose players come in through it now. Another one that has the same tunnel cannot be reached by it. */
  readonly openFor?: string;
}

/** How many tunnels of one protocol the account may have, and has. */
export interface TunnelAllowance {
  readonly allowed: number;
  readonly claimed: number;
}

/** What is known of the account at the tunnel service. Absent: not known yet. */
export interface TunnelGlobalMeta {
  /** As the service names it, such as "guest", or "unlinked" when this computer has no account there. */
  readonly accountStatus?: string;
  readonly agentType?: string;
  readonly connectionState?: 'online' | 'reconnecting' | 'offline';
  /** Why this computer's agent does not run. */
  readonly agentFailure?: Failure;
  /** The account may choose the regions of its tunnels. */
  readonly hasPremium?: boolean;
  readonly tcpAlloc?: TunnelAllowance;
  readonly udpAlloc?: TunnelAllowance;
}

export interface TunnelsSnapshot {
  readonly tunnels: readonly TunnelInfo[];
  readonly meta: TunnelGlobalMeta;
}

/**
 * The tunnels that the user has picked for a new server: none at all, one for everything, or one for each kind of
 * player, where null stands for a new one.
 */
export type TunnelSelection =
  | 'NONE'
  | (string & {})
  | {
      readonly javaTunnelId?: string | null;
      readonly bedrockTunnelId?: string | null;
      readonly startWithoutTunnel?: boolean;
    };
