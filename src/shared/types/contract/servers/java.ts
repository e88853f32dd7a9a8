import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult, Result } from '../../result';
import type { Request } from '../request';

/** A Java runtime on this computer, as the application remembers it. */
export interface CachedJavaEntry {
  /** Of the executable; no two entries share one. */
  readonly path: string;
  /** As the runtime tells it: "17.0.9", "1.8.0_392". */
  readonly version: string;
  readonly majorVersion: number;
  /** ISO 8601. */
  readonly updatedAt: string;
  /** The application installed it and keeps it up to date. */
  readonly isQuorlJava?: true;
  readonly is32Bit?: true;
}

/** A runtime that was picked or found, or a sentence that says why there is none. */
export type JavaChoice =
  | ({ readonly success: true } & Pick<CachedJavaEntry, 'path' | 'version' | 'majorVersion'>)
  | {
      readonly success: false;
      readonly message: string;
      /** The same, for the user's language. */
      readonly failure?: Failure;
      /** The user picked none, which is no failure. */
      readonly isCancelled?: true;
    };

/** The runtime that a server is to run with, and the major version to install when it is not there. */
export interface WantedJava {
  readonly javaPath: string;
  readonly majorVersion: number;
  /** The creation that waits for it. */
  readonly serverId?: string;
}

export type JavaCheck = PlainResult<{
  readonly javaPath: string;
  /** Whether it had to be fetched first. */
  readonly downloaded: boolean;
}>;

export interface JavaCompatibility {
  readonly isCompatible: boolean;
  /** The major version that was asked about. */
  readonly currentJavaVersion: number;
  readonly message: string;
  readonly highestCompatibleVersion: number;
  readonly lowestCompatibleVersion: number;
}

export interface JavaRequests {
  /** The window hears `JAVA_LIST_UPDATED` from now on, and at once with what is known. */
  JAVA_LIST_SUBSCRIBE: Request<[], { readonly success: true }>;
  JAVA_LIST_UNSUBSCRIBE: Request<[], { readonly success: true }>;
  /** Looks through the computer. */
  JAVA_GET_ALL_VERSIONS: Request<
    [],
    { readonly installations: readonly CachedJavaEntry[] } & (
      | { readonly success: true }
      | { readonly success: false; readonly message: string }
    )
  >;
  /** Without a path, the newest one of this computer. */
  JAVA_DETECT_VERSION: Request<[path?: string], JavaChoice>;
  /** The user picks one in a dialog. */
  JAVA_SELECT_MANUAL: Request<[], JavaChoice>;
  DOWNLOAD_JAVA_VERSION: Request<[majorVersion: number], PlainResult<{ readonly message?: string }>>;
  /** Answers the runtime of that major version once nobody downloads it any more; null when there is none. */
  WAIT_FOR_JAVA_DOWNLOAD: Request<[{ readonly majorVersion: number }], string | null>;
  CHECK_AND_DOWNLOAD_JAVA: Request<[wanted: WantedJava], JavaCheck>;
  IS_JAVA_VERSION_INSTALLED: Request<
    [majorVersion: number],
    Result<{ readonly javaVersion: number; readonly isInstalled: boolean }>
  >;
  CHECK_JAVA_COMPATIBILITY: Request<
    [{ readonly versionId: string; readonly javaMajorVersion: number; readonly serverType?: string }],
    Result<JavaCompatibility>
  >;
}

export interface JavaEvents {
  JAVA_LIST_UPDATED: [{ readonly list: readonly CachedJavaEntry[] }];
  JAVA_DOWNLOAD_PROGRESS: [
    {
      readonly majorVersion: number;
      /** In English, and as the window puts it into words. */
      readonly stage: string;
      readonly phrase: Stage;
      readonly serverId?: string;
    },
  ];
}
