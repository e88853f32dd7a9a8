import type { Route } from './route';

/** What a start may say about itself. */
export interface StartServerBody {
  /** In MiB: 4096 when nothing is said. */
  readonly ramMB?: number;
  readonly extraJvmArgs?: readonly string[];
  /** Leaves the game its own window. */
  readonly noNogui?: boolean;
  /** A major version, for when no path is given. */
  readonly javaVersion?: number | string;
  readonly javaPath?: string;
  /** The user has agreed to a start whose protection cannot be verified. */
  readonly allowUnprotectedJava?: boolean;
}

export type JavaSecurityStatus = 'mitigated' | 'already-protected' | 'not-affected' | 'unverified';

/** How an update of the Java runtime went. */
export interface ManagedJavaUpdateResult {
  readonly status: 'external' | 'current' | 'updated' | 'failed';
  /** The executable to use from now on. */
  readonly javaPath: string;
  readonly major?: number;
  readonly version?: string;
  readonly previousVersion?: string;
}

export interface StartedServer {
  /** Of what was launched, which may be the shell of a start script. */
  readonly pid: number | undefined;
  readonly javaSecurityStatus?: JavaSecurityStatus;
  readonly managedJavaUpdate?: ManagedJavaUpdateResult;
}

/** Comes with status 428 in place of a started game: the user has to agree first. */
export interface JavaSecurityRefusal {
  readonly code: 'JAVA_SECURITY_ADVISORY_REQUIRED';
  /** A start script of the user's decides which Java runs, or that Java does not tell enough of itself. */
  readonly reason: 'verification-failed' | 'custom-script';
  readonly managedJavaUpdate?: ManagedJavaUpdateResult;
}

export interface GameRoutes {
  'GET /status': Route<{
    readonly running: boolean;
    readonly pid: number | null;
    readonly serverDir: string;
    /** As the game names it at its start. */
    readonly gameVersion?: string;
  }>;
  'POST /start': Route<{ readonly started: true } & StartedServer, StartServerBody>;
  'POST /restart': Route<{ readonly restarted: true } & StartedServer, StartServerBody>;
  /** Answered when the game has saved and ended. `force` kills it. */
  'POST /stop': Route<{ readonly stopped: true }, { readonly force?: boolean }>;
  'POST /command': Route<{ readonly sent: true }, { readonly command: string }>;
  'GET /files': Route<
    readonly { readonly name: string; readonly isDirectory: boolean; readonly path: string }[]
  >;
}
