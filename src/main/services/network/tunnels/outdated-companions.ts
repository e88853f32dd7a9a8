import { isBedrockServer } from '#shared/rules/crossplay';
import type { Failure } from '#shared/texts/failures';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { getServerListSnapshot } from '../../servers/list';
import { getCachedServerStatus, setCachedServerStatus, showWarningInConsole } from '../../servers/live';
import { getTunnelInfo, type KnownTunnel } from './cache';
import { type Companion, getCompanion, isServerOnline, isTunnelOfOriginal } from './server-tunnels';

/** The tunnel of a server's Geyser or voice chat: null if there is none, undefined while it is unknown. */
export function companionTunnelOf(
  server: StoredServer,
  companion: Companion,
): KnownTunnel | null | undefined {
  const link = server.tunnels?.find((one) => one[companion]);
  // With the tunnel of the original server, a copy would take over its players.
  return link && !isTunnelOfOriginal(server, link.tunnelId) ? getTunnelInfo(link.tunnelId) : null;
}

/** The public address of the voice chat behind a tunnel; undefined while the tunnel has no address. */
export function voiceAddressOf(tunnel: TunnelInfo | null | undefined) {
  const { ipv4, portStart } = tunnel ?? {};
  return ipv4 && portStart ? { port: portStart, voiceHost: `${ipv4}:${portStart}` } : undefined;
}

/** Geyser registers at the tunnel service with a key; the voice chat tells its players the address. */
function accessOf(server: StoredServer, companion: Companion): string | null | undefined {
  const tunnel = companionTunnelOf(server, companion);
  if (!tunnel) return tunnel;
  if (companion === 'mainVoiceChat') return voiceAddressOf(tunnel)?.voiceHost;
  return tunnel.tunnelType === 'nethernet' ? (tunnel.nethernetToken ?? undefined) : null;
}

const RESTART_REASONS = {
  mainBedrock: { isNew: 'bedrockNeedsRestart', isGone: 'bedrockTunnelGone' },
  mainVoiceChat: { isNew: 'voiceChatNeedsRestart', isGone: 'voiceChatTunnelGone' },
} as const;

/**
 * Why a running server needs a restart: its Geyser or voice chat does not use its current tunnel, because both read
 * their settings only at a start.
 */
export function restartReasonOf(server: StoredServer): Failure | undefined {
  for (const companion of ['mainBedrock', 'mainVoiceChat'] as const) {
    const used = getCompanion(server.id, companion)?.access;
    const current = accessOf(server, companion);
    if (used === undefined || current === undefined || used === current) continue;
    return { code: RESTART_REASONS[companion][current === null ? 'isGone' : 'isNew'], values: {} };
  }
  return undefined;
}

/** Servers that get their tunnels at the moment, and are restarted afterwards if possible. */
const inProgress = new Set<string>();

/** Tells the owners of running servers which restart is missing. */
export function updateRestartNotices(): void {
  for (const server of getServerListSnapshot()) {
    const { id } = server;
    // A Bedrock server has neither Geyser nor this voice chat, but other notices.
    if (isBedrockServer(server) || !isServerOnline(id) || inProgress.has(id)) continue;
    const reason = restartReasonOf(server);
    if (getCachedServerStatus(id)?.outside?.code === reason?.code) continue;
    setCachedServerStatus({ serverId: id, outside: reason ?? null });
    if (reason) showWarningInConsole(id, reason);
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
    updateRestartNotices();
  }
}
