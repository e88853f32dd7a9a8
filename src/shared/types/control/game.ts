import type { Done, Route } from './route';

/** The options of a start. */
export interface StartServerBody {
  /** In MiB; 4096 by default. */
  readonly ramMB?: number;
  readonly extraJvmArgs?: readonly string[];
  /** Lets the game open its own window. */
  readonly noNogui?: boolean;
  /** A major version, used without a path. */
  readonly javaVersion?: number | string;
  readonly javaPath?: string;
  /** The user has agreed to a start whose protection cannot be verified. */
  readonly allowUnprotectedJava?: boolean;
}

export type JavaSecurityStatus = 'mitigated' | 'already-protected' | 'not-affected' | 'unverified';

/** The result of a Java runtime's update. */
export interface ManagedJavaUpdateResult {
  readonly status: 'external' | 'current' | 'updated' | 'failed';
  /** The executable to use from now on. */
  readonly javaPath: string;
  readonly major?: number;
  readonly version?: string;
  readonly previousVersion?: string;
}

export interface StartedServer {
  /** The launched process, which may be the shell of a start script. */
  readonly pid: number | undefined;
  readonly javaSecurityStatus?: JavaSecurityStatus;
  readonly managedJavaUpdate?: ManagedJavaUpdateResult;
}

/** Sent with status 428 instead of a start: the user has to agree first. */
export interface JavaSecurityRefusal {
  readonly code: 'JAVA_SECURITY_ADVISORY_REQUIRED';
  /** "custom-script": the user's own start script selects Java. "verification-failed": the check of Java failed. */
  readonly reason: 'verification-failed' | 'custom-script';
  readonly managedJavaUpdate?: ManagedJavaUpdateResult;
}

export interface GameRoutes {
  'GET /status': Route<{
    readonly running: boolean;
    readonly pid: number | null;
    readonly serverDir: string;
    /** The version that the game printed at its start. */
    readonly gameVersion?: string;
    /** The last start script ended without running a game. */
    readonly hasScriptFailed?: boolean;
  }>;
  'POST /start': Route<{ readonly started: true } & StartedServer, StartServerBody>;
  /** Returns status 428 if a start with these options needs the user's agreement. Starts and stops nothing. */
  'POST /start/check': Route<Done, StartServerBody>;
  'POST /restart': Route<{ readonly restarted: true } & StartedServer, StartServerBody>;
  /** Returns when the game has saved and ended. `force` kills the game. */
  'POST /stop': Route<{ readonly stopped: true }, { readonly force?: boolean }>;
  'POST /command': Route<{ readonly sent: true }, { readonly command: string }>;
  'GET /files': Route<
    readonly { readonly name: string; readonly isDirectory: boolean; readonly path: string }[]
  >;
}
