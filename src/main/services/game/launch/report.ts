/*
 * Reports one game launch to analytics as a start event followed by its outcome. The launch
 * options are turned into a fixed set of properties once, and every later event carries them too.
 * While the game runs, its output goes into a bounded buffer, which is read when the launch fails:
 * the pattern table names the likely causes, and without a match the newest lines themselves are
 * sent. Mark the launch as ready before reporting success, or the event lacks its duration.
 */
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { analyticsService } from '../../app/analytics';
import { classifierFor, type Patterns, redactPii } from '../../servers/creation';

/**
 * When nothing matches, classifyClientError() reports 'unknown', which is deliberately not a
 * member here because no pattern belongs to it.
 */
type LaunchFailure =
  | 'out_of_memory'
  | 'java_version_mismatch'
  | 'java_not_found'
  | 'fabric_mod_error'
  | 'forge_mod_error'
  | 'mod_conflict_error'
  | 'mod_crash'
  | 'missing_assets'
  | 'auth_error'
  | 'network_error'
  | 'download_error'
  | 'permission_denied';

const CLIENT_LAUNCH_ERROR_PATTERNS: Patterns<LaunchFailure> = [
  [
    'out_of_memory',
    [
      'OutOfMemoryError',
      'GC overhead',
      'heap space',
      'Invalid initial heap size',
      'Invalid maximum heap size',
      'Could not create the Java Virtual Machine',
      'Error occurred during initialization of VM',
      'exceeds the maximum representable size',
      'Could not reserve enough space for object heap',
    ],
  ],
  [
    'java_version_mismatch',
    [
      'UnsupportedClassVersionError',
      'compiled by a more recent',
      'class file version',
      'requires Java',
      /Only up to Java \d+ is supported/i,
    ],
  ],
  ['java_not_found', ['spawn ENOENT', 'Cannot find java', 'java … not found']],
  [
    'fabric_mod_error',
    [
      'net.fabricmc.loader … FormattedException',
      'Unmet dependency',
      'Mixin apply … failed',
      'MixinApplicator',
      'mixin … transformer',
      'Failed to apply … transform',
      'fabricmc … error',
    ],
  ],
  [
    'forge_mod_error',
    [
      'ModLoadingException',
      'LoaderExceptionModCrash',
      'FML … problem',
      'Broken mod set',
      'Dependency loop',
      'The following problems were found',
      'forge … failed',
      'neoforge … failed',
      'fml … error',
    ],
  ],
  [
    'mod_conflict_error',
    ['Incompatible mods', 'mod … failed to load', 'failed … load … mod', 'This mod requires'],
  ],
  [
    'mod_crash',
    [
      'Uncaught exception in thread',
      'An exception occurred when launching',
      'Error invoking MC server bundler',
      'net.minecraft.util.crash.CrashException',
    ],
  ],
  [
    'missing_assets',
    [
      'FileNotFoundException',
      'NoSuchFileException',
      'No such file',
      'file not found',
      'Failed to find class associated with library',
      'The system cannot find the path specified',
    ],
  ],
  [
    'auth_error',
    [
      'Invalid session',
      'Failed to verify username',
      'User not authenticated',
      'Authentication servers are down',
    ],
  ],
  [
    'network_error',
    [
      'Connection refused',
      'Connection timed out',
      'Failed to connect to the server',
      'java.net.ConnectException',
    ],
  ],
  [
    'download_error',
    [
      'These libraries failed to download',
      'NoRouteToHostException',
      'No route to host',
      'SocketTimeoutException',
      'failed … download',
      'download … failed',
    ],
  ],
  ['permission_denied', ['EACCES', 'Permission denied', 'Access is denied']],
];

/**
 * Built once when the module loads and shared by all launches.
 */
const findCauses = classifierFor(CLIENT_LAUNCH_ERROR_PATTERNS);

/** The causes of a failed launch with the log lines that show them, or all lines if no cause is known. */
export function classifyClientError(lines: readonly string[]) {
  // Categories and lines come from the same array, so the first category belongs to the first
  // line, and so on. Without a cause, the lines are redacted here before they are joined.
  const causes = findCauses(lines);
  return {
    error_categories: causes.length > 0 ? causes.map(({ category }) => category) : ['unknown'],
    error_matched_lines: (causes.length > 0 ? causes.map(({ line }) => line) : lines.map(redactPii)).join(
      '\n',
    ),
  };
}

/**
 * Drops empty arrays and falsy values, so 0 and false would vanish as well. That is why mod_count
 * stands outside of it: a launch without mods still reports 0.
 */
const filled = <Fields extends Readonly<Record<string, unknown>>>(fields: Fields) =>
  Object.fromEntries(
    Object.entries(fields).filter(([, value]) => (Array.isArray(value) ? value.length > 0 : value)),
  );

/**
 * A mod without a file name or id adds nothing to its list, so mod_names and mod_ids can differ in
 * length and must not be paired by position. "Sodium.JAR" is reported as "Sodium".
 */
function describe(options: ClientLaunchOptions): Readonly<Record<string, unknown>> {
  const mods = options.requiredMods ?? [];
  return {
    launch_origin: options.launchOrigin ?? 'unknown',
    mc_version: options.mcVersion ?? '',
    loader: options.loader ?? '',
    mod_count: mods.length,
    ...filled({
      server_id: options.serverId,
      supabase_server_id: options.supabaseServerId,
      server_name: options.serverName,
      modpack_name: options.modpackName,
      mod_names: mods.flatMap(({ fileName }) => fileName?.replace(/\.jar$/i, '') || []),
      mod_ids: mods.flatMap(({ projectId, id }) => projectId || id || []),
    }),
  };
}

const MAX_LOG_LINES = 200;

/** Sends analytics events about one launch, if the user allows it. */
export class LaunchReport {
  readonly #about: Readonly<Record<string, unknown>>;
  readonly #startedAt = Date.now();
  /**
   * Stays undefined for a launch that was never marked as ready.
   */
  #readyAt: number | undefined;
  #lines: string[] = [];

  /**
   * Creating a report already sends the first event, so create one per launch.
   */
  constructor(options: ClientLaunchOptions) {
    this.#about = describe(options);
    this.#track('client_launch_started');
  }

  addLine(line: string): void {
    this.#lines.push(line);
    // Trims at 401 lines down to the newest 200, so the array is copied once in a while and not
    // for every line.
    if (this.#lines.length > 2 * MAX_LOG_LINES) this.#lines = this.#lines.slice(-MAX_LOG_LINES);
  }

  markReady(): void {
    this.#readyAt = Date.now();
  }

  succeeded(): void {
    // Measures up to the moment of readiness, not to this call: started at 1000 and ready at 13500
    // gives 12500.
    const duration_ms = this.#readyAt && this.#readyAt - this.#startedAt;
    this.#track('client_launch_success', duration_ms === undefined ? {} : { duration_ms });
  }

  /**
   * The buffer may hold up to 400 lines, so it is cut to the newest 200 again. An empty raw error
   * is left out.
   */
  failed(rawError?: string): void {
    this.#track('client_launch_error', {
      ...classifyClientError(this.#lines.slice(-MAX_LOG_LINES)),
      ...(rawError && { raw_error: redactPii(rawError) }),
    });
  }

  cancelled(phase: 'prep' | 'launch'): void {
    this.#track('client_launch_cancelled', { phase });
  }

  #track(event: string, properties: Readonly<Record<string, unknown>> = {}): void {
    // Not awaited, so a launch does not wait for analytics.
    void analyticsService.track(event, { ...this.#about, ...properties });
  }
}
