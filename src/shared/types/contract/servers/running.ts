import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** The id of a server, alone or with further options. */
export type ServerTarget<Options extends object = object> =
  string | ({ readonly serverId: string } & Readonly<Options>);

export type StartResult =
  | {
      readonly success: true;
      /** Problems of a server that has started nevertheless, such as missing mods. */
      readonly warnings?: readonly Failure[];
    }
  | {
      readonly success: false;
      readonly error: string;
      readonly failure?: Failure;
      /** The id of the entry in the failure log. */
      readonly correlationId?: string;
    };

/**
 * A start that waits for the user's decision. Java has a flaw on some processors, and the application could not verify
 * that the start option against it works.
 */
export interface JavaSecurityAdvisory {
  readonly id: string;
  readonly serverId: string;
  readonly serverName: string;
  /** "custom-script": the user's own start script selects Java. "verification-failed": the check of Java failed. */
  readonly reason: 'custom-script' | 'verification-failed';
  /** "confirmation": the user wants to start nevertheless, and has to confirm that. */
  readonly stage: 'advisory' | 'confirmation';
  /** Whether the server's files are on this computer. */
  readonly canOpenFiles: boolean;
}

/** "files" opens the server's folder, and "blog" an article about the flaw. */
export type JavaSecurityAction = 'cancel' | 'files' | 'blog' | 'request-start' | 'back' | 'confirm-start';

export interface ServerRunRequests {
  /**
   * Returns when players can join, or when the start has failed. After a refusal for missing mods,
   * `withoutMissingMods` starts the server nevertheless; after "javaDoesNotFit", `withFittingJava` changes to a
   * suitable Java and keeps it. After "unsentPlay", `downloadBeforeStart` decides: true uses the world in the cloud,
   * false the one on this computer.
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
  /**
   * `force` ends the game at once without saving. With `waitForFullState`, returns only after the cleanup that follows the
   * end of the game.
   */
  STOP_EXISTING_SERVER: Request<
    [server: ServerTarget<{ waitForFullState?: boolean; force?: boolean }>],
    PlainResult
  >;
  /** Refuses, and keeps the server running, if it could not start again. An offline server just starts. */
  RESTART_EXISTING_SERVER: Request<[server: ServerTarget<{ withoutMissingMods?: boolean }>], StartResult>;
  CANCEL_SERVER_START: Request<[server: ServerTarget<{ waitForFullState?: boolean }>], PlainResult>;
  /**
   * Updates a Paper server to the newest build of its version. An active server is stopped once the build is downloaded,
   * and starts again by itself. A failed download changes nothing.
   */
  UPDATE_PAPER_BUILD_TO_LATEST: Request<
    [serverId: string],
    PlainResult<{ readonly newBuild: number; readonly alreadyLatest: boolean }>
  >;
  /** Like `STOP_EXISTING_SERVER`, but only logs a failure. */
  SERVER_STOP: Request<[{ readonly serverId: string }], void>;
  /**
   * `sent` is false when no game runs. `awaitsAnswer` is for commands about players: `refusal` then contains the
   * game's error message.
   */
  SERVER_SEND_COMMAND: Request<
    [{ readonly serverId: string; readonly command: string; readonly awaitsAnswer?: boolean }],
    { readonly success: true; readonly sent: boolean; readonly refusal?: string }
  >;
  JAVA_SECURITY_PENDING: Request<[], readonly JavaSecurityAdvisory[]>;
  JAVA_SECURITY_ACTION: Request<[advisoryId: string, action: JavaSecurityAction], void>;
}

export interface ServerRunEvents {
  /** A status, or the current stage of a start in English and as a code for translation. */
  SERVER_STATUS_UPDATE: [
    update: { readonly serverId: string; readonly status: string; readonly phrase?: Stage },
  ];
  JAVA_SECURITY_UPDATED: [pending: readonly JavaSecurityAdvisory[]];
  /** The server was started with the option against the flaw of its Java. */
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
