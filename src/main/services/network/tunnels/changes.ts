import { FailureError } from '#node/failure';
import type { TunnelType } from '#shared/types/tunnels';
import { playitApiService, playitQueue } from '../tunnel-service';
import { getTunnelInfo, upsertTunnel } from './cache';
import { isTunnelMissing, removeDeletedTunnel } from './deleted';
import { shortName } from './names';
import { changeTunnel } from './pending-changes';

export function checkPort(port: number): void {
  if (!Number.isInteger(port) || port < 1 || port > 65_535) throw new FailureError('tunnelPortInvalid');
}

/** Changes the local port of a tunnel. The tunnel stays on or off unless `enable` is given. */
export async function updateTunnelPort(
  tunnelId: string,
  newPort: number,
  tunnelType?: TunnelType,
  enable?: boolean,
): Promise<void> {
  checkPort(newPort);
  await changeTunnel(tunnelId, { enabled: enable, localPort: newPort, tunnelType });
}

/** Switches a tunnel on or off. */
export const switchTunnel = (tunnelId: string, enabled: boolean): Promise<void> =>
  changeTunnel(tunnelId, { enabled });

/** Deletes a tunnel at the service, which frees its address for others. Call only from a task of the tunnel queue. */
export async function deleteTunnelNow(tunnelId: string): Promise<void> {
  try {
    await playitApiService.ask('tunnels_delete', { tunnel_id: tunnelId });
  } catch (error) {
    // The tunnel was deleted on the website, or by an earlier attempt whose answer was lost.
    if (!isTunnelMissing(error)) throw error;
  }
  await removeDeletedTunnel(tunnelId);
}

export const deleteTunnel = (tunnelId: string): Promise<void> =>
  playitQueue.add(() => deleteTunnelNow(tunnelId));

export async function renameTunnel(tunnelId: string, typedName: string): Promise<void> {
  const name = shortName(typedName);
  if (!name || !tunnelId) throw new FailureError('tunnelNameMissing');
  await playitQueue.add(() => playitApiService.ask('tunnels_rename', { tunnel_id: tunnelId, name }), {
    retry: false,
  });
  if (getTunnelInfo(tunnelId)) upsertTunnel({ tunnelId, name });
}
