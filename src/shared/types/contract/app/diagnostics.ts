import type { PlayitPingSnapshot } from '../network/latency';
import type { Request } from '../request';

/** A logged failure for diagnostics, without private data. */
export interface ErrorRingEntry {
  readonly id: string;
  readonly correlationId: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly isoTime: string;
  readonly category: string;
  readonly code: string;
  /** The first line of the failure's message. */
  readonly message: string;
  readonly appVersion: string;
  readonly os: string;
  readonly redactedStack?: string;
  readonly context?: Readonly<Record<string, unknown>>;
}

/** The state of the tunnel service's agent. */
export interface AgentDiagnostics {
  readonly isRunning: boolean;
  readonly pid?: number;
  readonly agentId?: string | null;
  readonly accountStatus?: string | null;
  readonly agentType?: string | null;
  readonly tunnelCount: number;
  readonly lastError?: string | null;
  readonly lastExit?: {
    readonly code: number | null;
    readonly signal: string | null;
    readonly at: number;
  } | null;
  readonly uptimeSeconds?: number | null;
}

export interface DiagnosedJava {
  readonly path: string;
  readonly version: string;
  /** 0 when unknown. */
  readonly majorVersion: number;
  /** The runtime in the system's search path. */
  readonly isDefault: boolean;
  /** The application has installed this runtime and keeps it up to date. */
  readonly isQuorlJava: boolean;
}

export interface DiagnosedServer {
  readonly id: string;
  readonly name: string;
  readonly status: string;
  readonly serverType: string;
  /** The kind of server for display. */
  readonly engineName: string;
  readonly engineVersion?: string;
  readonly gameVersion: string;
  readonly onlinePlayers: readonly string[];
  readonly playerCount: number;
  readonly ramMb?: number;
  readonly isModpack: boolean;
}

/** An installation's data for support. In its paths, the user's home folder is replaced by "~". */
export interface SystemDiagnosticsReport {
  readonly app: {
    readonly name: string;
    readonly version: string;
    readonly buildChannel: string;
    /** The browser of the window, the host's runtime and the browser's script engine; or "Unknown". */
    readonly shellVersion: string;
    readonly runtimeVersion: string;
    readonly webEngineVersion: string;
  };
  readonly os: {
    readonly platform: string;
    readonly type: string;
    readonly release: string;
    readonly arch: string;
    /** The name and version for display. */
    readonly distro: string;
    readonly uptimeSeconds: number;
  };
  readonly cpu: { readonly model: string; readonly cores: number; readonly speedMHz: number };
  readonly memory: {
    readonly totalMb: number;
    readonly freeMb: number;
    readonly usedMb: number;
    /** The memory available to servers. */
    readonly availableMb: number;
  };
  readonly storage: {
    readonly defaultServerDirectory: string;
    readonly freeBytes?: number;
    readonly totalBytes?: number;
  };
  readonly java: {
    readonly defaultJavaPath?: string;
    readonly defaultJavaVersion?: string;
    readonly installations: readonly DiagnosedJava[];
  };
  readonly playitPing?: PlayitPingSnapshot;
  readonly playit: AgentDiagnostics;
  readonly servers: {
    readonly totalConfigured: number;
    readonly runningCount: number;
    /** Servers that are online or starting. */
    readonly runningServers: readonly DiagnosedServer[];
    readonly allServers: readonly DiagnosedServer[];
  };
  /** Newest first. */
  readonly recentErrors: readonly ErrorRingEntry[];
  /** ISO 8601. */
  readonly timestamp: string;
}

export interface DiagnosticsRequests {
  GET_SYSTEM_DIAGNOSTICS: Request<[], SystemDiagnosticsReport>;
}
