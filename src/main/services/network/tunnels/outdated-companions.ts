import type { Failure } from '#shared/texts/failures';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { getServerListSnapshot } from '../../servers/list';
import { getCachedServerStatus, setCachedServerStatus, showWarningInConsole } from '../../servers/live';
import { getTunnelInfo } from './cache';
import { type Companion, getCompanion, isServerOnline, isTunnelOfOriginal } from './server-tunnels';

/** The public address of the voice chat behind a tunnel; undefined while the tunnel has no address. */
export function voiceAddressOf(tunnel: TunnelInfo | undefined) {
  const { ipv4, portStart } = tunnel ?? {};
  return ipv4 && portStart ? { port: portStart, voiceHost: `${ipv4}:${portStart}` } : undefined;
}

/** Geyser registers at the tunnel service with a key; the voice chat tells its players the address. */
const accessThrough = (tunnelId: string, companion: Companion): string | undefined => {
  const tunnel = getTunnelInfo(tunnelId);
  return companion === 'mainBedrock'
    ? (tunnel?.nethernetToken ?? undefined)
    : voiceAddressOf(tunnel)?.voiceHost;
};

const RESTART_REASONS = {
  mainBedrock: { code: 'bedrockNeedsRestart', values: {} },
  mainVoiceChat: { code: 'voiceChatNeedsRestart', values: {} },
} as const satisfies Readonly<Record<Companion, Failure>>;

/**
 * Why a running server needs a restart: its Geyser or voice chat does not know its current tunnel, because both read
 * their settings only at a start.
 */
export function restartReasonOf(server: StoredServer): Failure | undefined {
  const isOutdated = (companion: Companion) => {
    const link = server.tunnels?.find((one) => one[companion]);
    const known = getCompanion(server.id, companion)?.access;
    if (!link || known === undefined || isTunnelOfOriginal(server, link.tunnelId)) return false;
    const access = accessThrough(link.tunnelId, companion);
    return access !== undefined && access !== known;
  };
  const companion = (['mainBedrock', 'mainVoiceChat'] as const).find(isOutdated);
  return companion && RESTART_REASONS[companion];
}

/** Servers that get their tunnels at the moment, and are restarted afterwards if possible. */
const inProgress = new Set<string>();

/** Tells the owners of running servers which restart is missing. */
export function reportMissingRestarts(): void {
  for (const server of getServerListSnapshot()) {
    const { id } = server;
    const reason = isServerOnline(id) && !inProgress.has(id) ? restartReasonOf(server) : undefined;
    if (!reason || getCachedServerStatus(id)?.outside?.code === reason.code) continue;
    setCachedServerStatus({ serverId: id, outside: reason });
    showWarningInConsole(id, reason);
  }
}

/** Reports a missing restart of this server only after the work, which may restart it. */
export async function withRestartReportedLater<Value>(
  serverId: string,
  work: () => Promise<Value>,
): Promise<Value> {
  inProgress.add(serverId);
  try {
    return await work();
  } finally {
    inProgress.delete(serverId);
    reportMissingRestarts();
  }
}
