import { FailureError } from '#node/failure';
import type { TunnelType } from '#shared/types/tunnels';
import { updateServersForDeletedTunnel } from '../../servers/list';
import { classifyPlayitError, playitApiService, playitQueue, type TaskOptions } from '../tunnel-service';
import { getAgentId, getTunnelInfo, removeTunnel, upsertTunnel } from './cache';
import { shortName } from './names';
import { wishFor } from './wishes';

export interface TunnelState {
  readonly enabled: boolean;
  /** Where it leads to; as it is when nothing is said. */
  readonly localPort?: number;
  readonly tunnelType?: TunnelType;
}

/** Brings a tunnel into a state at the service, unless somebody wants something else of it by then. */
export const setTunnelState = (
  tunnelId: string,
  { enabled, localPort, tunnelType }: TunnelState,
  isWanted: () => boolean,
  options?: TaskOptions,
): Promise<void> =>
  playitQueue.add(async () => {
    if (!isWanted()) return;
    if (localPort === undefined) {
      await playitApiService.ask('tunnels_enable', { tunnel_id: tunnelId, enabled });
    } else {
      await playitApiService.ask('tunnels_update', {
        tunnel_id: tunnelId,
        local_ip: '127.0.0.1',
        local_port: localPort,
        enabled,
        agent_id: getAgentId(),
      });
    }
    upsertTunnel({ tunnelId, localPort, tunnelType, status: enabled ? 'enabled' : 'disabled' });
  }, options);

/** Whether a tunnel is on. One that nobody has listed yet must not be switched off in passing. */
async function isEnabled(tunnelId: string): Promise<boolean> {
  const { status } = getTunnelInfo(tunnelId) ?? {};
  if (status === 'enabled' || status === 'disabled') return status === 'enabled';
  const { tunnels } = await playitQueue.add(() =>
    playitApiService.ask('tunnels_list', { tunnel_id: tunnelId, agent_id: null }),
  );
  const [tunnel] = tunnels ?? [];
  if (!tunnel) throw new FailureError('tunnelNotFound');
  return tunnel.active === true;
}

const isPort = (port: number) => Number.isInteger(port) && port >= 1 && port <= 65_535;

/** Points a tunnel at another port of this computer. It stays on or off, unless `enable` says otherwise. */
export async function updateTunnelPort(
  tunnelId: string,
  newPort: number,
  tunnelType?: TunnelType,
  enable?: boolean,
): Promise<void> {
  if (!isPort(newPort)) throw new FailureError('tunnelPortInvalid');
  const isWanted = wishFor(tunnelId);
  const enabled = enable ?? (await isEnabled(tunnelId));
  await setTunnelState(tunnelId, { enabled, localPort: newPort, tunnelType }, isWanted);
}

/** Switches a tunnel on or off. */
export const switchTunnel = (tunnelId: string, enabled: boolean): Promise<void> =>
  setTunnelState(tunnelId, { enabled }, wishFor(tunnelId));

/** Deletes a tunnel at the service, which gives its address to others; then nobody here knows it any more. */
export async function deleteTunnel(tunnelId: string): Promise<void> {
  wishFor(tunnelId);
  await playitQueue.add(async () => {
    try {
      await playitApiService.ask('tunnels_delete', { tunnel_id: tunnelId });
    } catch (error) {
      // It was deleted elsewhere, or the answer to an earlier attempt was lost.
      if (classifyPlayitError(error).code !== 'TunnelNotFound') throw error;
    }
  });
  removeTunnel(tunnelId);
  await updateServersForDeletedTunnel(tunnelId);
}

export async function renameTunnel(tunnelId: string, wanted: string): Promise<void> {
  const name = shortName(wanted);
  if (!name || !tunnelId) throw new FailureError('tunnelNameMissing');
  await playitQueue.add(() => playitApiService.ask('tunnels_rename', { tunnel_id: tunnelId, name }), {
    retry: false,
  });
  if (getTunnelInfo(tunnelId)) upsertTunnel({ tunnelId, name });
}
