import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { failureIn } from '../../../locales/useHostTexts';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';

export const isRunningOrStarting = (serverId: string): boolean =>
  ['online', 'starting'].includes(
    useServerStatusStore.getState().statuses.get(serverId)?.status ?? 'offline',
  );

/** Stops a server, and waits until no process uses its folder any more. Throws when that fails. */
export async function stopCompletely(serverId: string): Promise<void> {
  const request = { serverId, waitForFullState: true };
  const isStarting = useServerStatusStore.getState().statuses.get(serverId)?.status === 'starting';
  if (isStarting && (await host().ipc.invoke(IPC_CHANNELS.CANCEL_SERVER_START, request)).success) return;
  const stopped = await host().ipc.invoke(IPC_CHANNELS.STOP_EXISTING_SERVER, request);
  // A cancelled start leaves nothing to stop.
  if (!stopped.success && failureIn(stopped).code !== 'serverNotActive') throw stopped;
}
