/* Whether players can come into a running server from the internet. */
import type { GameProtocol } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { onServerListChange } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { onTunnelsChange } from '../tunnels';
import { udpProbe } from './probes';
import { Watch } from './watch';

const polled = new Map<string, Readonly<Record<GameProtocol, Watch>>>();

/** Keeps the window informed about a server until `run` is aborted, which is when the server ends. */
export function startPublicStatusPollingForServer(serverId: string, run: AbortSignal): void {
  if (run.aborted) return;
  const watches = { java: new Watch(serverId, 'java', run), bedrock: new Watch(serverId, 'bedrock', run) };
  polled.set(serverId, watches);
  const forget = () => polled.get(serverId) === watches && polled.delete(serverId);
  run.addEventListener('abort', forget, { once: true });
}

function noteChange(): void {
  for (const { java, bedrock } of polled.values()) {
    java.noteChange();
    bedrock.noteChange();
  }
}

/** What is known now. Nobody asks for a server that does not run. */
const known = (serverId: string) => ({
  reachability: getCachedServerStatus(serverId)?.reachability,
});

export function registerReachabilityHandlers(): void {
  onTunnelsChange(noteChange);
  onServerListChange(noteChange);
  handlePlain(IPC_CHANNELS.TEST_GEYSER_CONNECTION, async (_event, { ip, port }) => {
    const { successes } = await udpProbe({ host: ip, port }, 2);
    if (successes === 0) throw new Error(`No server answers Bedrock players at ${ip}:${port}`);
    return { message: 'A server answers Bedrock players there' };
  });
  handlePlain('PUBLIC_STATUS_CHECK_JAVA', async (_event, { serverId }) => {
    await polled.get(serverId)?.java.check();
    return known(serverId);
  });
  handlePlain('PUBLIC_STATUS_CHECK_BEDROCK', async (_event, { serverId }) => {
    const watch = polled.get(serverId)?.bedrock;
    const remainingMs = watch?.remainingMs ?? 0;
    if (remainingMs > 0) return { ...known(serverId), gated: true, remainingMs };
    watch?.forget();
    await watch?.check();
    return { ...known(serverId), gated: false, remainingMs: 0 };
  });
  handle('PUBLIC_STATUS_BEDROCK_REMAINING', (_event, { serverId }) => ({
    success: true,
    remainingMs: polled.get(serverId)?.bedrock.remainingMs ?? 0,
  }));
}
