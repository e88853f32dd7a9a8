import type { PlayitPingSnapshot } from '../network/latency';
import type { Request } from '../request';

/** A failure as it is kept, shown in diagnostics and stored: redacted throughout. */
export interface ErrorRingEntry {
  readonly id: string;
  readonly correlationId: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly isoTime: string;
  readonly category: string;
  readonly code: string;
  /** The first line of what the failure says. */
  readonly message: string;
  readonly appVersion: string;
  readonly os: string;
  readonly redactedStack?: string;
  readonly context?: Readonly<Record<string, unknown>>;
}

/** How the agent of the tunnel service is doing. */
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
  /** The one that the system's own path leads to. */
  readonly isDefault: boolean;
  /** The application installed it and keeps it up to date. */
  readonly isQuorlJava: boolean;
}

export interface DiagnosedServer {
  readonly id: string;
  readonly name: string;
  readonly status: string;
  readonly serverType: string;
  /** The kind as people read it. */
  readonly engineName: string;
  readonly engineVersion?: string;
  readonly gameVersion: string;
  readonly onlinePlayers: readonly string[];
  readonly playerCount: number;
  readonly ramMb?: number;
  readonly isModpack: boolean;
}

/**
 * What support needs to know of an installation. Paths in it do not tell who the user is: their home folder reads "~".
 */
export interface SystemDiagnosticsReport {
  readonly app: {
    readonly name: string;
    readonly version: string;
    readonly buildChannel: string;
    /** The browser that shows the window, the host's runtime and the browser's script engine; or "Unknown". */
    readonly shellVersion: string;
    readonly runtimeVersion: string;
    readonly webEngineVersion: string;
  };
  readonly os: {
    readonly platform: string;
    readonly type: string;
    readonly release: string;
    readonly arch: string;
    /** Name and version as people write them. */
    readonly distro: string;
    readonly uptimeSeconds: number;
  };
  readonly cpu: { readonly model: string; readonly cores: number; readonly speedMHz: number };
  readonly memory: {
    readonly totalMb: number;
    readonly freeMb: number;
    readonly usedMb: number;
    /** What servers may take of it. */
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
    /** Those that are online or starting. */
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
