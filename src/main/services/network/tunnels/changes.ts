import { FailureError } from '#node/failure';
import type { TunnelType } from '#shared/types/tunnels';
import { playitApiService, playitQueue } from '../tunnel-service';
import { getTunnelInfo, upsertTunnel } from './cache';
import { forgetTunnel, isGone } from './deleted';
import { shortName } from './names';
import { changeTunnel } from './wishes';

const isPort = (port: number) => Number.isInteger(port) && port >= 1 && port <= 65_535;

/** Points a tunnel at another port of this computer. It stays on or off, unless `enable` says otherwise. */
export async function updateTunnelPort(
  tunnelId: string,
  newPort: number,
  tunnelType?: TunnelType,
  enable?: boolean,
): Promise<void> {
  if (!isPort(newPort)) throw new FailureError('tunnelPortInvalid');
  await changeTunnel(tunnelId, { enabled: enable, localPort: newPort, tunnelType });
}

/** Switches a tunnel on or off. */
export const switchTunnel = (tunnelId: string, enabled: boolean): Promise<void> =>
  changeTunnel(tunnelId, { enabled });

/** Deletes a tunnel at the service, which gives its address to others. Only for whoever has their turn there. */
export async function deleteAtOnce(tunnelId: string): Promise<void> {
  try {
    await playitApiService.ask('tunnels_delete', { tunnel_id: tunnelId });
  } catch (error) {
    // It was deleted elsewhere, or the answer to an earlier attempt was lost.
    if (!isGone(error)) throw error;
  }
  await forgetTunnel(tunnelId);
}

export const deleteTunnel = (tunnelId: string): Promise<void> =>
  playitQueue.add(() => deleteAtOnce(tunnelId));

export async function renameTunnel(tunnelId: string, wanted: string): Promise<void> {
  const name = shortName(wanted);
  if (!name || !tunnelId) throw new FailureError('tunnelNameMissing');
  await playitQueue.add(() => playitApiService.ask('tunnels_rename', { tunnel_id: tunnelId, name }), {
    retry: false,
  });
  if (getTunnelInfo(tunnelId)) upsertTunnel({ tunnelId, name });
}
