/* Checks whether players can join a running server from the internet. */
import type { GameProtocol } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { onServerListChange } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { onTunnelsChange } from '../tunnels';
import { udpProbe } from './probes';
import { ReachabilityWatch } from './watch';

/**
 * Holds a pair of watches for each running server, by server id.
 */
const watched = new Map<string, Readonly<Record<GameProtocol, ReachabilityWatch>>>();

/** Reports the server's reachability to the window until `run` is aborted, which happens when the server ends. */
export function startPublicStatusPollingForServer(serverId: string, run: AbortSignal): void {
  // A signal that is already aborted sends no further event, so the entry would never be removed.
  if (run.aborted) return;
  const watches = {
    java: new ReachabilityWatch(serverId, 'java', run),
    bedrock: new ReachabilityWatch(serverId, 'bedrock', run),
  };
  watched.set(serverId, watches);
  // If the server has been started again, the entry belongs to the newer run, and the end of the
  // old one must not remove it.
  const forget = () => watched.get(serverId) === watches && watched.delete(serverId);
  run.addEventListener('abort', forget, { once: true });
}

/**
 * The change does not say which server it concerns, so both watches of every running server are
 * told.
 */
function handleChange(): void {
  for (const { java, bedrock } of watched.values()) {
    java.handleChange();
    bedrock.handleChange();
  }
}

/** The last known reachability; empty for a server that does not run. */
const getReachability = (serverId: string) => ({
  reachability: getCachedServerStatus(serverId)?.reachability,
});

export function registerReachabilityHandlers(): void {
  onTunnelsChange(handleChange);
  onServerListChange(handleChange);
  handlePlain(IPC_CHANNELS.TEST_GEYSER_CONNECTION, async (_event, { ip, port }) => {
    const { successes } = await udpProbe({ host: ip, port }, 2);
    // A single answer is enough; the request fails only if none arrives.
    if (successes === 0) throw new Error(`No server answers Bedrock players at ${ip}:${port}`);
    return { message: 'A server answers Bedrock players there' };
  });
  handlePlain('PUBLIC_STATUS_CHECK_JAVA', async (_event, { serverId }) => {
    // Without a watch nothing is checked, and the answer is whatever the cached status holds.
    await watched.get(serverId)?.java.check();
    return getReachability(serverId);
  });
  handlePlain('PUBLIC_STATUS_CHECK_BEDROCK', async (_event, { serverId }) => {
    // Bedrock checks can have a waiting time. With 1500 ms left, for example, the answer is the
    // last known state with `gated: true` and those 1500 ms, and no new check starts.
    const watch = watched.get(serverId)?.bedrock;
    const remainingMs = watch?.remainingMs ?? 0;
    if (remainingMs > 0) return { ...getReachability(serverId), gated: true, remainingMs };
    // Clears the watch before the new check, not after it, so that the answer below comes from
    // this check.
    watch?.clear();
    await watch?.check();
    return { ...getReachability(serverId), gated: false, remainingMs: 0 };
  });
  // Only reads the waiting time and starts no check; a server that does not run has none.
  handle('PUBLIC_STATUS_BEDROCK_REMAINING', (_event, { serverId }) => ({
    success: true,
    remainingMs: watched.get(serverId)?.bedrock.remainingMs ?? 0,
  }));
}
