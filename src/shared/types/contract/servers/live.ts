import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult } from '../../result';
import type { ServerStatus } from '../../server-record';
import type { Request } from '../request';

/** Java and Bedrock players come over different protocols and ports. */
export type GameProtocol = 'java' | 'bedrock';

/** What a line of the application's own in a console tells, for the window to put into words. */
export type ConsolePhrase = Stage | { readonly failure: Failure };

/** How a server came to be offline. */
export interface ServerEnd {
  /** "failed": it never was ready for players. */
  readonly how: 'stopped' | 'crashed' | 'failed';
  /** Milliseconds since the epoch. */
  readonly at: number;
  /** Why, unless somebody wanted it. */
  readonly failure?: Failure;
}

/** What is known of a server at this moment. */
export interface LiveStatus {
  /** Of a server on the list, or of one in the cloud that somebody else hosts. */
  readonly serverId: string;
  readonly status: ServerStatus;
  /** Of the game that runs. The record may name another one already, for the next start. */
  readonly version?: string;
  readonly onlinePlayers?: readonly string[];
  /** Whether players can come in from outside; absent while that is not known. */
  readonly reachability?: Readonly<Partial<Record<GameProtocol, boolean>>>;
  readonly ports?: Readonly<Partial<Record<GameProtocol, number>>>;
  /** Of a Bedrock server: what players from outside need, or what keeps them out. */
  readonly outside?: Failure;
  /** How its last run ended, also in an earlier run of the application. */
  readonly lastEnd?: ServerEnd;
}

/** A player as the files of a server know them. */
export interface PlayerEntry {
  /** The UUID or, of a Bedrock player, the XUID; one who is only on the allowlist is known by name. */
  readonly id: string;
  /** The same as `id`. */
  readonly uuid: string;
  readonly name: string;
  readonly isOp: boolean;
  readonly isWhitelisted: boolean;
  readonly isBanned: boolean;
}

/** One measurement of a running game. */
export interface PerformancePoint {
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
  /** Percent. */
  readonly cpuUsage: number;
  /** Megabytes. */
  readonly memoryUsage: number;
  /** Seconds since the launch. */
  readonly uptime: number;
  readonly players: number;
}

/** Who is online, as the server itself answered. */
export type OnlinePlayersAnswer = PlainResult<{
  readonly players: readonly string[];
  readonly count: number;
  readonly max: number;
}>;

type SubscriptionAnswer = { readonly ok: true } | { readonly ok: false; readonly error: string };

export interface ServerLiveRequests {
  SUBSCRIBE_LOGS: Request<[serverId: string], SubscriptionAnswer>;
  UNSUBSCRIBE_LOGS: Request<[serverId: string], SubscriptionAnswer>;
  GET_LOG_CONTENT: Request<
    [serverId: string],
    {
      readonly success: boolean;
      readonly error?: string;
      readonly content: readonly string[];
      /** What the lines of the application's own among them tell. */
      readonly phrases?: Readonly<Record<string, ConsolePhrase>>;
    }
  >;
  REFRESH_ONLINE_PLAYERS: Request<[serverId: string], OnlinePlayersAnswer>;
  SUBSCRIBE_PLAYER_DATA: Request<[serverId: string], PlainResult>;
  UNSUBSCRIBE_PLAYER_DATA: Request<[serverId: string], PlainResult>;
  REQUEST_SERVER_HISTORY: Request<
    [serverId: string, scale?: string],
    PlainResult<{ readonly data: readonly PerformancePoint[] }>
  >;
  MONITOR_SERVER_PERFORMANCE: Request<
    [serverId: string],
    { readonly success: true; readonly count: number } | { readonly success: false }
  >;
  STOP_MONITOR_SERVER_PERFORMANCE: Request<
    [serverId: string],
    { readonly success: true; readonly remaining: number }
  >;
}

export interface ServerLiveEvents {
  SERVER_STATUS_STORE_UPDATE: [status: LiveStatus];
  SERVER_CONSOLE_OUTPUT: [
    output: { readonly serverId: string } & (
      | { readonly message: string; readonly phrase?: ConsolePhrase }
      | { readonly cleared: true }
    ),
  ];
  PLAYER_DATA_UPDATED: [data: { readonly serverId: string; readonly players: readonly PlayerEntry[] }];
  SERVER_PERFORMANCE_UPDATE: [point: PerformancePoint & { readonly serverId: string }];
}
