/*
 * Gathers the support report from the operating system, the preferences and other services.
 * collectReport reads the preferences first, because the storage folder and build channel depend
 * on them, then runs the slower sections in parallel and adds the values that are read
 * synchronously. Asynchronous reads go through withFallback, so a source that fails or hangs costs
 * its own section and not the report. The storage folder, the Java paths and the agent's last
 * error pass through withoutUser before they enter the report.
 */
import { arch, cpus, freemem, release, totalmem, type, uptime } from 'node:os';
import { abortable, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import type { PlayitPingResults, PlayitPingSummary } from '#shared/types/contract/network/latency';
import { application } from '../../../application';
import { browserVersion } from '../../../shell';
import { agentDiagnostics } from '../../network/agent';
import { getPlayitPingSnapshot } from '../../network/latency';
import { findInstalledJavas, getDefaultJava, readCachedJavas } from '../../servers/java';
import { readServerList } from '../../servers/list';
import { getDetailedOsInfo } from '../analytics';
import { errorRingBufferService } from '../failures';
import { userPreferencesService } from '../preferences';
import { usableMemory } from '../system-info';
import { readDiskSpace } from './disk-space';
import { withoutUser } from './redaction';
import { mergeRuntimes } from './runtimes';
import { describeServer, isRunning } from './servers';

/**
 * Applies to each withFallback call, not to the whole report. The preferences are read before the
 * rest, so the two stages can take about 16 seconds together.
 */
const TIMEOUT_MS = 8000;
const MAX_FAILURES = 50;
const UNKNOWN = 'Unknown';

const inMegabytes = (bytes: number): number => Math.round(bytes / 1024 / 1024);

/** Returns `otherwise` when a value cannot be read or takes too long, so that the report is always made. */
async function withFallback<Value>(
  otherwise: Value,
  what: string,
  find: () => Promise<Value>,
): Promise<Value> {
  try {
    // The call to find is inside the try, so an immediate throw is handled like a rejection. The
    // limit ends only the wait: find receives no signal, so its work may continue.
    return await abortable(find(), timeLimit(TIMEOUT_MS));
  } catch (error) {
    console.warn(`[Diagnostics] Failed to ${what}:`, messageOf(error));
    return otherwise;
  }
}

function describeMemory(): SystemDiagnosticsReport['memory'] {
  const totalMb = inMegabytes(totalmem());
  const freeMb = inMegabytes(freemem());
  // Used memory comes from the rounded figures, so the numbers agree: 16384 total less 6000 free
  // gives 10384 used.
  return {
    totalMb,
    freeMb,
    usedMb: Math.max(0, totalMb - freeMb),
    availableMb: usableMemory(process.platform, totalMb, freeMb),
  };
}

async function describeJava(): Promise<SystemDiagnosticsReport['java']> {
  // Each source has its own fallback, so a failed search for managed runtimes still leaves the
  // default and cached ones.
  const [defaultJava, cached, managed] = await Promise.all([
    withFallback(undefined, 'get default Java', getDefaultJava),
    withFallback([], 'read cached Javas', readCachedJavas),
    withFallback([], 'find managed Javas', findInstalledJavas),
  ]);
  // Merging compares the full paths, and the user's name is removed only afterwards. Without a
  // default runtime, both default fields are left out.
  return {
    ...(defaultJava && {
      defaultJavaPath: withoutUser(defaultJava.path),
      defaultJavaVersion: defaultJava.version,
    }),
    installations: mergeRuntimes(defaultJava, cached, managed).map((java) => ({
      ...java,
      path: withoutUser(java.path),
    })),
  };
}

async function describeStorage(folder: string): Promise<SystemDiagnosticsReport['storage']> {
  const space = await withFallback(undefined, 'query disk space', () => readDiskSpace(folder));
  // When the space is unknown, spreading undefined adds nothing, so the byte counts are absent
  // rather than zero.
  return { defaultServerDirectory: withoutUser(folder), ...space };
}

async function describeServers(): Promise<SystemDiagnosticsReport['servers']> {
  // The list and all descriptions share one time limit. If it runs out, the section reports no
  // servers at all, so each description must finish well within it.
  const allServers = await withFallback([], 'read server list', async () =>
    Promise.all((await readServerList()).map(describeServer)),
  );
  const runningServers = allServers.filter(isRunning);
  return {
    totalConfigured: allServers.length,
    runningCount: runningServers.length,
    runningServers,
    allServers,
  };
}

async function describeAgent(): Promise<SystemDiagnosticsReport['playit']> {
  const agent = await withFallback(undefined, 'read Playit diagnostics', agentDiagnostics);
  if (!agent) return { isRunning: false, tunnelCount: 0 };
  return { ...agent, lastError: agent.lastError ? withoutUser(agent.lastError) : null };
}

/** Removes the user's IP address, which support does not need. */
const withoutAddress = (summary: PlayitPingSummary): PlayitPingSummary => ({ ...summary, clientIp: '' });

/**
 * Uses the latest stored measurements and starts no new ping.
 */
function describePings(): SystemDiagnosticsReport['playitPing'] {
  const { anycast, results, testedAt } = getPlayitPingSnapshot();
  const measured = Object.entries(results).map(([id, summary]) => [id, withoutAddress(summary)]);
  return {
    anycast: anycast && withoutAddress(anycast),
    results: Object.fromEntries(measured) as PlayitPingResults,
    testedAt,
  };
}

/** Collects what support needs to know about this installation. Never fails. */
export async function collectReport(): Promise<SystemDiagnosticsReport> {
  // The fallback has no folder or update channel, so the recommended folder and 'latest' are used.
  const preferences = await withFallback({ analyticsEnabled: false }, 'read user preferences', () =>
    userPreferencesService.getAll(),
  );
  const folder = preferences.defaultServerDirectory || userPreferencesService.getRecommendedLocalPath();
  // The last entry yields no value here, but must finish before getRecentErrors is called below.
  const [details, browser, storage, java, playit, servers] = await Promise.all([
    withFallback(undefined, 'read system details', getDetailedOsInfo),
    withFallback(undefined, 'ask the browser', browserVersion),
    describeStorage(folder),
    describeJava(),
    describeAgent(),
    describeServers(),
    withFallback(undefined, 'read earlier failures', () => errorRingBufferService.initialize()),
  ]);
  // An empty processor list still gives a valid section: an unknown model, one core and a speed of
  // 0.
  const processors = cpus();
  return {
    app: {
      name: application.name,
      version: application.version,
      buildChannel: preferences.updateChannel ?? 'latest',
      shellVersion: browser?.product ?? UNKNOWN,
      runtimeVersion: process.versions.node,
      webEngineVersion: browser?.jsVersion ?? UNKNOWN,
    },
    os: {
      platform: process.platform,
      type: type(),
      release: release(),
      arch: arch(),
      distro: details?.distro ?? `${type()} ${release()}`,
      uptimeSeconds: Math.round(uptime()),
    },
    cpu: {
      model: processors[0]?.model.trim() || 'Unknown CPU',
      cores: Math.max(1, processors.length),
      speedMHz: processors[0]?.speed ?? 0,
    },
    memory: describeMemory(),
    storage,
    java,
    playitPing: describePings(),
    playit,
    servers,
    recentErrors: errorRingBufferService.getRecentErrors(MAX_FAILURES),
    timestamp: new Date().toISOString(),
  };
}
