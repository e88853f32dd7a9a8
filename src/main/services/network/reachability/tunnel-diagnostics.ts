import { cpus, release } from 'node:os';
import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { requestJson } from '#node/http';
import { runProgram } from '#node/processes';
import { services } from '#node/services';
import type { GameProtocol } from '#shared/types/contract/servers/live';
import { analyticsService } from '../../app/analytics';
import { redactLog } from '../../servers/logs';
import { agentDiagnostics, agentLog } from '../agent';
import { broadcastNetworkStatus, runNetworkDiagnostics } from '../diagnosis';
import { tunnelsSnapshot } from '../tunnels';
import { type PingSummary, parsePingOutput } from './ping-output';
import { tcpProbe, udpProbe } from './probes';
import type { PublicAddress } from './targets';

const PINGS = 12;
/** On Windows, each lost ping takes four seconds. */
const PING_LIMIT_MS = 60_000;
const PLACE_MS = 5000;

/** Pings a public name server to measure the quality of the internet connection. */
async function pingPublicDns(count: number, signal: AbortSignal): Promise<PingSummary> {
  const isWindows = process.platform === 'win32';
  // The setting may contain a port.
  const { hostname } = new URL(`dns://${services().network.resolvers[0]}`);
  try {
    const args = [isWindows ? '-n' : '-c', String(count), hostname.replace(/[[\]]/g, '')];
    const { stdout } = await runProgram('ping', args, { signal, timeoutMs: PING_LIMIT_MS });
    return parsePingOutput(stdout, isWindows);
  } catch (error) {
    throwIfAborted(signal);
    console.warn('[Diagnostics] Could not run ping:', error);
    return { sent: count, received: 0, lossPercent: 100 };
  }
}

/** The approximate place of this computer, without its IP address. */
async function getApproxGeo(signal: AbortSignal) {
  for (const url of services().network.places) {
    try {
      const answer = await requestJson(url, { signal, timeoutMs: PLACE_MS });
      const { city, region, country_name, country } = answer as Record<string, unknown>;
      return { city, region, country: country_name ?? country };
    } catch {
      throwIfAborted(signal);
    }
  }
  return undefined;
}

const inTenths = (value: number) => Math.round(value * 10) / 10;

async function getAppResourceUsage(sampleMs: number, signal: AbortSignal) {
  const [startedAt, before] = [performance.now(), process.cpuUsage()];
  await abortableSleep(sampleMs, signal);
  const { user, system } = process.cpuUsage(before);
  const share = (user + system) / 1000 / ((performance.now() - startedAt) * cpus().length);
  return {
    cpuPercent: inTenths(Math.min(100, 100 * share)),
    memoryMB: inTenths(process.memoryUsage.rss() / 1024 / 1024),
  };
}

const LOG_LINES = 20;

/** The last lines of the tunnel agent's log, without the addresses of the player and the tunnels. */
async function latestAgentLines(): Promise<readonly string[]> {
  const redacted = await redactLog(agentLog().slice(-LOG_LINES).join('\n'));
  const domains = tunnelsSnapshot().tunnels.flatMap(({ domain }) => domain || []);
  return domains.reduce((text, domain) => text.replaceAll(domain, '[address]'), redacted).split('\n');
}

/** Whether the user allows diagnostics to be sent. */
async function maySend(): Promise<boolean> {
  if (!services().analytics.projectKey) return false;
  const allowed = [analyticsService.isAnalyticsEnabled(), analyticsService.isAnalyticsConsentConfirmed()];
  return (await Promise.all(allowed)).every(Boolean);
}

interface Unreachable {
  readonly address: PublicAddress;
  readonly serverId: string;
  readonly protocol: GameProtocol;
}

async function collect({ address, serverId, protocol }: Unreachable, signal: AbortSignal): Promise<void> {
  broadcastNetworkStatus(await runNetworkDiagnostics(address.host));
  if (!(await maySend())) return;
  const quality = await pingPublicDns(PINGS, signal);
  const isJava = protocol === 'java';
  const { average, ...probe } = await (isJava ? tcpProbe : udpProbe)(address, PINGS);
  const usage = await getAppResourceUsage(120, signal);
  await analyticsService.track('server_unreachable_diagnostics', {
    serverId,
    protocol,
    userNetworkQuality: quality,
    pingLossPercent: quality.lossPercent,
    avgLatencyMs: quality.avgMs,
    ...(isJava
      ? { tunnelTcpProbe: { ...probe, avgConnectMs: average } }
      : { tunnelUdpProbe: { ...probe, avgRttMs: average } }),
    sessionDurationSec: (await agentDiagnostics()).uptimeSeconds ?? undefined,
    playitLogSnippet: await latestAgentLines(),
    geo: await getApproxGeo(signal),
    hostSystem: { platform: process.platform, osVersion: release() },
    cpuUsage: usage.cpuPercent,
    memoryUsage: usage.memoryMB,
  });
}

/**
 * Finds out why players can no longer join a server. Shows the user a problem that the user can solve; the
 * other results are sent as analytics, without addresses, if the user allows that.
 */
export async function collectTunnelDiagnostics(about: Unreachable, signal: AbortSignal): Promise<void> {
  try {
    await collect(about, signal);
  } catch (error) {
    if (!signal.aborted) console.warn('[PublicStatus] Diagnostics collection failed:', error);
  }
}
