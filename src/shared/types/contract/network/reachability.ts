import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { Request } from '../request';
import type { LiveStatus } from '../servers/live';
import type { PlayitPingSnapshot } from './latency';

interface OfServer {
  readonly serverId: string;
}

type Reachability = LiveStatus['reachability'];

/** The reason why this computer has no internet connection, if that is the case. */
export interface NetworkDiagnosis {
  readonly state: 'online' | 'dns_sinkholed' | 'offline' | 'security_blocked' | 'poor_connection';
  /** In English, for reports; the window translates the failure. */
  readonly title: string;
  readonly message: string;
  readonly failure?: Failure;
  readonly details?: string;
  readonly targetHost: string;
  readonly resolvedIps?: readonly string[];
  /** Milliseconds since the epoch. */
  readonly testedAt: number;
  readonly playitPing?: PlayitPingSnapshot;
}

export interface ReachabilityRequests {
  NETWORK_DIAGNOSE: Request<[targetHost?: string], NetworkDiagnosis>;
  /** Whether a server responds to Bedrock players at an address. */
  TEST_GEYSER_CONNECTION: Request<
    [{ readonly ip: string; readonly port: number }],
    PlainResult<{ readonly message: string }>
  >;
}

export interface ReachabilityPlainRequests {
  PUBLIC_STATUS_CHECK_JAVA: Request<[OfServer], PlainResult<{ readonly reachability?: Reachability }>>;
  /** Rate-limited: before that time, the status service returns no new result. */
  PUBLIC_STATUS_CHECK_BEDROCK: Request<
    [OfServer],
    PlainResult<{
      readonly reachability?: Reachability;
      readonly gated: boolean;
      readonly remainingMs: number;
    }>
  >;
  PUBLIC_STATUS_BEDROCK_REMAINING: Request<[OfServer], PlainResult<{ readonly remainingMs: number }>>;
}

export interface ReachabilityEvents {
  NETWORK_STATUS_CHANGED: [NetworkDiagnosis];
}
