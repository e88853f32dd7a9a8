import type { BackupRoutes } from './backups';
import type { ConsoleRoutes, ConsoleStreams } from './console';
import type { ContentRoutes } from './content';
import type { FileRoutes } from './files';
import type { GameRoutes } from './game';
import type { GeyserRoutes } from './geyser';
import type { JavaRoutes } from './java';
import type { JobRoutes, JobStreams } from './jobs';
import type { ModpackRoutes } from './modpacks';
import type { PerformanceRoutes, PerformanceStreams } from './performance';
import type { PlayerRoutes } from './players';
import type { PathParams } from './route';
import type { ServiceRoutes } from './service';
import type { SyncRoutes } from './sync';
import type { VoiceChatRoutes } from './voice-chat';

/*
 * The types of all messages between the host and a control service. Each family defines its routes in a file of its
 * own and adds them here. `route` in the service and `askService` in the host are checked against them.
 */
interface ControlRoutes
  extends BackupRoutes,
    ConsoleRoutes,
    ContentRoutes,
    FileRoutes,
    GameRoutes,
    GeyserRoutes,
    JavaRoutes,
    JobRoutes,
    ModpackRoutes,
    PerformanceRoutes,
    PlayerRoutes,
    ServiceRoutes,
    SyncRoutes,
    VoiceChatRoutes {}

/** Messages that the service sends without a request: over a WebSocket, or as the event stream of a job. */
export interface ControlStreams extends ConsoleStreams, JobStreams, PerformanceStreams {}

export type ControlRoute = keyof ControlRoutes;

export type RouteAnswer<Name extends ControlRoute> = ControlRoutes[Name]['answer'];
export type RouteBody<Name extends ControlRoute> = ControlRoutes[Name]['body'];
export type RouteQuery<Name extends ControlRoute> = ControlRoutes[Name]['query'];
export type RouteParams<Name extends ControlRoute> = PathParams<Name>;
