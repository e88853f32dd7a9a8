import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult } from '../../result';
import type { ServerStatus } from '../../server-record';
import type { Request } from '../request';

/** Java and Bedrock players use different protocols and ports. */
export type GameProtocol = 'java' | 'bedrock';

/** A console line of this application as a code for translation. */
export type ConsolePhrase = Stage | { readonly failure: Failure };

/** How a server's last run has ended. */
export interface ServerEnd {
  /** "failed": players could never join. */
  readonly how: 'stopped' | 'crashed' | 'failed';
  /** Milliseconds since the epoch. */
  readonly at: number;
  /** Why the server has ended, unless the user has stopped it. */
  readonly failure?: Failure;
}

/** The current state of a server. */
export interface LiveStatus {
  /** The id of a server on the list, or of a cloud server that another member hosts. */
  readonly serverId: string;
  readonly status: ServerStatus;
  /** The version of the running game. The record may already contain another one for the next start. */
  readonly version?: string;
  readonly onlinePlayers?: readonly string[];
  /** Whether players outside the local network can join; absent while unknown. */
  readonly reachability?: Readonly<Partial<Record<GameProtocol, boolean>>>;
  readonly ports?: Readonly<Partial<Record<GameProtocol, number>>>;
  /** What players from outside need, or why they cannot join or talk to each other. */
  readonly outside?: Failure;
  /** How the last run has ended, also in an earlier run of the application. */
  readonly lastEnd?: ServerEnd;
}

/** A player in the files of a server. */
export interface PlayerEntry {
  /** The UUID or, for a Bedrock player, the XUID. A player whose id is unknown has their name here. */
  readonly id: string;
  /** Equal to `id`. */
  readonly uuid: string;
  readonly name: string;
  readonly isOp: boolean;
  readonly isWhitelisted: boolean;
  readonly isBanned: boolean;
}

/** A measurement of a running game. */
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

/** The online players according to the server itself. */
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
      /** The lines from this application as codes for translation. */
      readonly phrases?: Readonly<Record<string, ConsolePhrase>>;
    }
  >;
  REFRESH_ONLINE_PLAYERS: Request<[serverId: string], OnlinePlayersAnswer>;
  SUBSCRIBE_PLAYER_DATA: Request<[serverId: string], PlainResult>;
  UNSUBSCRIBE_PLAYER_DATA: Request<[serverId: string], PlainResult>;
  /** `scale` is the period up to now: "5m", "30m", "1h" or "4h". */
  REQUEST_SERVER_HISTORY: Request<
    [serverId: string, scale?: string],
    PlainResult<{ readonly data: readonly PerformancePoint[] }>
  >;
  /** Subscribes the window to measurements of the server. `count` is the number of subscribed windows. */
  MONITOR_SERVER_PERFORMANCE: Request<
    [serverId: string],
    { readonly success: true; readonly count: number } | { readonly success: false }
  >;
  /** `remaining` is the number of windows that are still subscribed. */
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
  /** The missing folder of a server is there again, and what was read from it may be out of date. */
  SERVER_FOLDER_RETURNED: [server: { readonly serverId: string }];
  /** The default icon in the folder of a server has changed with the season. */
  SERVER_ICON_CHANGED: [server: { readonly serverId: string }];
  SERVER_PERFORMANCE_UPDATE: [point: PerformancePoint & { readonly serverId: string }];
}
