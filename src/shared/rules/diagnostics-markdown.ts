/*
 * Turns a system diagnostics report into one Markdown text whose sections have a fixed order. The
 * exported function collects lines in a flat array and joins them at the end, while small helpers
 * format sizes, ping results, running servers and failures. Missing data is replaced by a fallback
 * text, so every section heading appears even when there is nothing to list. Nothing is kept
 * between calls, and the report is only read.
 */
import type {
  DiagnosedServer,
  ErrorRingEntry,
  SystemDiagnosticsReport,
} from '../types/contract/app/diagnostics';
import type { PlayitPingSummary } from '../types/contract/network/latency';
import { getBestTargetId } from './playit-ping';

/**
 * The section takes this many entries from the start of `recentErrors`, so the order of that list
 * decides which ones appear. Of 20 failures, the last 5 are left out without a note.
 */
const MOST_FAILURES = 15;

/** A line break or a backquote would end the code section early. */
const code = (value: unknown): string =>
  `\`${String(value)
    .split(/[\r\n]/)
    .map((line) => line.trim())
    .filter(Boolean)
    .join(' ')
    .replaceAll('`', "'")}\``;

/**
 * The division by 1024 makes these binary units: 16384 gives `16.0 GB (16384 MB)`. The exact
 * number stays visible because one decimal hides small differences.
 */
const megabytes = (mb: number): string => `${(mb / 1024).toFixed(1)} GB (${mb} MB)`;
/**
 * `Number.isFinite` does not convert its argument, so undefined and NaN give `Unknown`, whereas 0
 * gives `0.0 GB`. `Number(value)` changes nothing at run time; it is there because the check does
 * not narrow the type.
 */
const bytes = (value?: number): string =>
  Number.isFinite(value) ? `${(Number(value) / 1024 ** 3).toFixed(1)} GB` : 'Unknown';

/**
 * An error replaces all the figures. Without one, 23.456, 20, 31.04 and 2.5 become `23.5 ms avg,
 * 20.0–31.0 ms, jitter ±2.5 ms`.
 */
function latency({ error, latencyAvg, latencyMin, latencyMax, latencyJitter }: PlayitPingSummary): string {
  if (error) return `Unreachable (${error})`;
  // The names on the left must keep the order of the array on the right, because only the position
  // connects them.
  const [avg, min, max, jitter] = [latencyAvg, latencyMin, latencyMax, latencyJitter].map((ms) =>
    ms.toFixed(1),
  );
  return `${avg} ms avg, ${min}–${max} ms, jitter ±${jitter} ms`;
}

/**
 * The two leading spaces nest the line under the "Running Servers" item of the report.
 */
function serverLine(server: DiagnosedServer): string {
  const { name, status, engineName, engineVersion, gameVersion, onlinePlayers, playerCount, ramMb } = server;
  const engine = engineVersion ? `${engineName} (${engineVersion})` : engineName;
  // The names come from `onlinePlayers` but the number from `playerCount`, so the two are not
  // compared. An empty list adds no brackets.
  const players = onlinePlayers.length > 0 ? ` (${onlinePlayers.join(', ')})` : '';
  // A missing amount and 0 both leave out the whole RAM part, including its separator.
  const ram = ramMb ? ` | RAM: ${code(`${ramMb} MB`)}` : '';
  return `  - **${name}** (${code(status)}): ${engine} | MC ${code(gameVersion)} | Players: ${code(playerCount)}${players}${ram}`;
}

/**
 * Gives one line, or two when there is a stack, which is why the caller uses `flatMap`.
 */
function failureLines(failure: ErrorRingEntry, locale?: string): readonly string[] {
  const time = new Date(failure.timestamp).toLocaleTimeString(locale, {
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
  });
  const failureCode = failure.code ? ` (${code(failure.code)})` : '';
  const correlation = failure.correlationId ? ` | CID: ${code(failure.correlationId)}` : '';
  // Only the first line of the stack is kept. A missing or empty stack gives a value that counts
  // as false, so its line is omitted.
  const stack = failure.redactedStack?.split('\n', 1)[0];
  return [
    `- ${code(time)} [${failure.category}]${failureCode}${correlation}: ${failure.message}`,
    ...(stack ? [`  - *Stack:* ${code(stack)}`] : []),
  ];
}

/** The report as Markdown, for users who ask for help. Without `locale`, times have the user's format. */
export function formatDiagnosticsMarkdown(report: SystemDiagnosticsReport, locale?: string): string {
  const { app, os, cpu, memory, storage, java, playit, playitPing, servers, recentErrors } = report;
  // Without a ping result, `results` becomes an empty object, and the lines below fall back to
  // "Not tested" and "Not available".
  const { anycast, results = {}, testedAt } = playitPing ?? {};
  const best = getBestTargetId(results);
  const bestResult = best && results[best];
  const beta = /beta/i.test(app.version) ? ' (beta)' : '';
  return [
    '## VezorIvarive System Diagnostics Report',
    `> Generated: ${new Date(report.timestamp).toLocaleString(locale)}`,
    '',
    '### Application',
    `- **App Version:** ${code(app.version)}${beta} | **Update Channel:** ${code(app.buildChannel)}`,
    `- **Shell:** ${code(app.shellVersion)} | **Runtime:** ${code(app.runtimeVersion)} | **Web engine:** ${code(app.webEngineVersion)}`,
    '',
    '### Operating System',
    `- **OS:** ${os.distro || `${os.type} ${os.release}`} (${code(os.arch)})`,
    `- **Platform:** ${code(os.platform)} | **Kernel:** ${code(os.release)}`,
    '',
    '### Hardware & Specs',
    `- **CPU:** ${cpu.model || 'Unknown CPU'} (${cpu.cores} logical cores)`,
    `- **System RAM:** Free: ${code(megabytes(memory.freeMb))} / Total: ${code(megabytes(memory.totalMb))}`,
    `- **Storage Directory:** ${code(storage.defaultServerDirectory)}`,
    `- **Disk Space:** Free: ${code(bytes(storage.freeBytes))} / Total: ${code(bytes(storage.totalBytes))}`,
    '',
    '### Java Environment',
    `- **Default / Active Java:** ${
      java.defaultJavaVersion
        ? `${code(`Java ${java.defaultJavaVersion}`)} (${java.defaultJavaPath})`
        : 'Not detected on system PATH'
    }`,
    `- **Detected Runtimes:**${java.installations.length > 0 ? '' : ' None discovered'}`,
    ...java.installations.map(
      ({ majorVersion, version, isQuorlJava, path }) =>
        `  - Java ${majorVersion} (${code(version)})${isQuorlJava ? ' [Managed]' : ''}: ${code(path)}`,
    ),
    '',
    '### Playit Tunnel Service',
    `- **Status:** ${playit.isRunning ? `${code('Running')} (PID: ${code(playit.pid)})` : code('Stopped / Offline')}`,
    `- **Agent ID:** ${playit.agentId ? code(playit.agentId) : 'Not registered / None'}`,
    `- **Account Status:** ${code(playit.accountStatus || 'guest')} | **Active Tunnels:** ${code(playit.tunnelCount)}`,
    playit.lastError
      ? `- **Service Error / Stderr:** ${code(playit.lastError)}`
      : '- **Service Error:** None',
    '',
    '### Playit Ping (HTTP estimate)',
    `- Global Anycast: ${anycast ? `${latency(anycast)} (POP: ${anycast.dc || 'Unknown'})` : 'Not tested'}`,
    `- Best region: ${best && bestResult ? `${best} — ${latency(bestResult)}` : 'Not available'}`,
    `- Tested: ${testedAt ?? 'Not tested'}`,
    '',
    '### Minecraft Servers',
    `- **Configured Servers:** ${servers.totalConfigured} | **Running:** ${servers.runningCount}`,
    `- **Running Servers:**${servers.runningServers.length > 0 ? '' : ' No servers currently running'}`,
    ...servers.runningServers.map(serverLine),
    '',
    '### Recent Failures & Correlation IDs',
    ...(recentErrors.length > 0
      ? recentErrors.slice(0, MOST_FAILURES).flatMap((failure) => failureLines(failure, locale))
      : ['- **Recorded Failures:** None']),
  ].join('\n');
}
