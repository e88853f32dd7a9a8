import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** The id of a server, alone or with what else is wanted of it. */
export type ServerTarget<Options extends object = object> =
  string | ({ readonly serverId: string } & Readonly<Options>);

export type StartResult =
  | {
      readonly success: true;
      /** What the player should know of a server that runs all the same, such as missing mods. */
      readonly warnings?: readonly Failure[];
    }
  | {
      readonly success: false;
      readonly error: string;
      readonly failure?: Failure;
      /** Under which the failure log holds more. */
      readonly correlationId?: string;
    };

/** A start that waits for the user's decision, because the protection of its Java cannot be verified. */
export interface JavaSecurityAdvisory {
  readonly id: string;
  readonly serverId: string;
  readonly serverName: string;
  /** A start script of the user's decides which Java runs, or that Java does not tell enough of itself. */
  readonly reason: 'custom-script' | 'verification-failed';
  /** "confirmation": the user wants to start anyway, and is asked once more. */
  readonly stage: 'advisory' | 'confirmation';
  /** Whether the server's files are on this machine. */
  readonly canOpenFiles: boolean;
}

export type JavaSecurityAction = 'cancel' | 'files' | 'blog' | 'request-start' | 'back' | 'confirm-start';

export interface ServerRunRequests {
  /**
   * Answered when the server is ready for players, or will not be. After a refusal for missing mods, `withoutMissingMods`
   * starts it all the same; after "javaDoesNotFit", `withFittingJava` starts it on another Java, and keeps that. After the
   * refusal "unsentPlay", `downloadBeforeStart` is the answer: true plays on the world of the cloud, false on the one here.
   */
  START_EXISTING_SERVER: Request<
    [
      server: ServerTarget<{
        withoutMissingMods?: boolean;
        withFittingJava?: boolean;
        downloadBeforeStart?: boolean;
      }>,
    ],
    StartResult
  >;
  /** `force` ends the game at once, without a chance to save. */
  STOP_EXISTING_SERVER: Request<
    [server: ServerTarget<{ waitForFullState?: boolean; force?: boolean }>],
    PlainResult
  >;
  RESTART_EXISTING_SERVER: Request<[server: ServerTarget], StartResult>;
  CANCEL_SERVER_START: Request<[server: ServerTarget<{ waitForFullState?: boolean }>], PlainResult>;
  /**
   * Brings a Paper server that does not run to the newest build of its version. A build that cannot be fetched changes
   * nothing.
   */
  UPDATE_PAPER_BUILD_TO_LATEST: Request<
    [serverId: string],
    PlainResult<{ readonly newBuild: number; readonly alreadyLatest: boolean }>
  >;
  SERVER_STOP: Request<[{ readonly serverId: string }], void>;
  /**
   * `sent` is false when no game runs that could hear it. `awaitsAnswer` is for commands that concern players: then
   * `refusal` is what the game said if it did not obey.
   */
  SERVER_SEND_COMMAND: Request<
    [{ readonly serverId: string; readonly command: string; readonly awaitsAnswer?: boolean }],
    { readonly success: true; readonly sent: boolean; readonly refusal?: string }
  >;
  JAVA_SECURITY_PENDING: Request<[], readonly JavaSecurityAdvisory[]>;
  JAVA_SECURITY_ACTION: Request<[advisoryId: string, action: JavaSecurityAction], void>;
}

export interface ServerRunEvents {
  /** A status, or what a start does at this moment: in English, and as the window puts it into words. */
  SERVER_STATUS_UPDATE: [
    update: { readonly serverId: string; readonly status: string; readonly phrase?: Stage },
  ];
  JAVA_SECURITY_UPDATED: [pending: readonly JavaSecurityAdvisory[]];
  JAVA_SECURITY_MITIGATED: [{ readonly serverId: string }];
  JAVA_RUNTIME_UPDATE: [
    update: {
      readonly serverId: string;
      readonly status: 'updated' | 'failed';
      readonly major: number;
      readonly version?: string;
    },
  ];
}
