import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult, Result } from '../../result';
import type { Request } from '../request';

/** A known Java runtime on this computer. */
export interface CachedJavaEntry {
  /** The path of the executable, which is unique in the list. */
  readonly path: string;
  /** The runtime's own version: "17.0.9", "1.8.0_392". */
  readonly version: string;
  readonly majorVersion: number;
  /** ISO 8601. */
  readonly updatedAt: string;
  /** The application has installed this runtime and keeps it up to date. */
  readonly isQuorlJava?: true;
  readonly is32Bit?: true;
}

/** A selected or detected runtime, or the reason why there is none. */
export type JavaChoice =
  | ({ readonly success: true } & Pick<CachedJavaEntry, 'path' | 'version' | 'majorVersion'>)
  | {
      readonly success: false;
      readonly message: string;
      /** The reason as a code for translation. */
      readonly failure?: Failure;
      /** The user has closed the dialog, which is not a failure. */
      readonly isCancelled?: true;
    };

/** The runtime for a server, and the major version to install if it is missing. */
export interface WantedJava {
  readonly javaPath: string;
  readonly majorVersion: number;
  /** The id of the creation that waits for the runtime. */
  readonly serverId?: string;
}

export type JavaCheck = PlainResult<{
  readonly javaPath: string;
  /** Whether the runtime had to be downloaded. */
  readonly downloaded: boolean;
}>;

export interface JavaCompatibility {
  readonly isCompatible: boolean;
  /** The major version in the request. */
  readonly currentJavaVersion: number;
  readonly message: string;
  readonly highestCompatibleVersion: number;
  readonly lowestCompatibleVersion: number;
}

export interface JavaRequests {
  /** The window receives `JAVA_LIST_UPDATED` from now on, and the current list at once. */
  JAVA_LIST_SUBSCRIBE: Request<[], { readonly success: true }>;
  JAVA_LIST_UNSUBSCRIBE: Request<[], { readonly success: true }>;
  /** Searches the whole computer. */
  JAVA_GET_ALL_VERSIONS: Request<
    [],
    { readonly installations: readonly CachedJavaEntry[] } & (
      | { readonly success: true }
      | { readonly success: false; readonly message: string }
    )
  >;
  /** Without a path, returns the newest runtime of this computer. */
  JAVA_DETECT_VERSION: Request<[path?: string], JavaChoice>;
  /** The user selects a runtime in a dialog. */
  JAVA_SELECT_MANUAL: Request<[], JavaChoice>;
  DOWNLOAD_JAVA_VERSION: Request<[majorVersion: number], PlainResult<{ readonly message?: string }>>;
  /** Waits until no download of that major version is running, and returns the runtime; null when there is none. */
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
      /** In English; `phrase` is the same for translation. */
      readonly stage: string;
      readonly phrase: Stage;
      readonly serverId?: string;
    },
  ];
}
