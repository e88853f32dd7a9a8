import type { PingTargetId } from '../../../rules/playit-ping';
import type { Request } from '../request';

/** The latency of one location of the tunnel service, in milliseconds with fractions. */
export interface PlayitPingSummary {
  /** The data centre that responded. Without a response, this and the other texts are empty. */
  readonly dc: string;
  readonly dc_id: number;
  readonly region: string;
  readonly serverIp: string;
  /** The public address of this network according to the service. */
  readonly clientIp: string;
  readonly latencyMin: number;
  readonly latencyMax: number;
  readonly latencyAvg: number;
  readonly latencyJitter: number;
  readonly clientIpCheckAvailable?: boolean;
  readonly clientIpChanged: boolean;
  /** Set only when the location could not be reached. */
  readonly error?: string;
}

export type PlayitPingResults = Readonly<Partial<Record<PingTargetId, PlayitPingSummary>>>;

/** The latest measurements since the application's start. */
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
