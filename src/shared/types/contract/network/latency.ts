import type { PingTargetId } from '../../../rules/playit-ping';
import type { Request } from '../request';

/** How far away one place of the tunnel service is. Times in milliseconds, with fractions. */
export interface PlayitPingSummary {
  /** The data centre that answered; empty, like the other texts, when none did. */
  readonly dc: string;
  readonly dc_id: number;
  readonly region: string;
  readonly serverIp: string;
  /** The address of this network, as the service sees it. */
  readonly clientIp: string;
  readonly latencyMin: number;
  readonly latencyMax: number;
  readonly latencyAvg: number;
  readonly latencyJitter: number;
  readonly clientIpCheckAvailable?: boolean;
  readonly clientIpChanged: boolean;
  /** Only when the place could not be reached. */
  readonly error?: string;
}

export type PlayitPingResults = Readonly<Partial<Record<PingTargetId, PlayitPingSummary>>>;

/** The latest measurements of this run of the application. */
export interface PlayitPingSnapshot {
  readonly anycast: PlayitPingSummary | null;
  readonly results: PlayitPingResults;
  /** ISO 8601. */
  readonly testedAt: string | null;
}

export interface LatencyRequests {
  PLAYIT_PING_TARGET: Request<[targetId: PingTargetId], PlayitPingSummary>;
  PLAYIT_PING_ANYCAST: Request<[], PlayitPingSummary>;
  PLAYIT_PING_ALL: Request<[runId: string], PlayitPingResults>;
  PLAYIT_PING_CANCEL: Request<[runId?: string], void>;
}

export interface LatencyEvents {
  PLAYIT_PING_PROGRESS: [
    { readonly runId: string; readonly targetId: PingTargetId; readonly summary: PlayitPingSummary },
  ];
}
