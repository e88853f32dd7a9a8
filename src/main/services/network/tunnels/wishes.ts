import { FailureError } from '#node/failure';
import type { TunnelType } from '#shared/types/tunnels';
import { playitApiService, playitQueue, type TaskOptions } from '../tunnel-service';
import { getAgentId, getTunnelInfo, upsertTunnel } from './cache';
import { forgetIfDeleted, isGone } from './deleted';
import { keepTrying } from './keep-trying';

/** What somebody wants of a tunnel. Whatever it does not name stays as it is, or as somebody else wants it. */
interface TunnelWish {
  readonly enabled?: boolean;
  /** Where it leads to. */
  readonly localPort?: number;
  readonly tunnelType?: TunnelType;
}

/** By tunnel, what is wanted of it and was not done yet, the latest last. */
const wishes = new Map<string, readonly TunnelWish[]>();

const wishesFor = (tunnelId: string) => wishes.get(tunnelId) ?? [];

function drop(tunnelId: string, those: readonly TunnelWish[]): void {
  const left = wishesFor(tunnelId).filter((wish) => !those.includes(wish));
  if (left.length > 0) wishes.set(tunnelId, left);
  else wishes.delete(tunnelId);
}

const merge = (one: TunnelWish, later: TunnelWish): TunnelWish => ({
  enabled: later.enabled ?? one.enabled,
  localPort: later.localPort ?? one.localPort,
  tunnelType: later.tunnelType ?? one.tunnelType,
});

/** Whether a tunnel is on. One that nobody has listed yet must not be switched off in passing. */
async function isEnabled(tunnelId: string): Promise<boolean> {
  const { status } = getTunnelInfo(tunnelId) ?? {};
  if (status === 'enabled' || status === 'disabled') return status === 'enabled';
  const { tunnels } = await playitApiService.ask('tunnels_list', { tunnel_id: tunnelId, agent_id: null });
  const tunnel = tunnels?.find(({ id }) => id === tunnelId);
  if (!tunnel) throw new FailureError('tunnelNotFound');
  return tunnel.active === true;
}

async function apply(tunnelId: string, { enabled, localPort, tunnelType }: TunnelWish): Promise<void> {
  const isOn = enabled ?? (await isEnabled(tunnelId));
  if (localPort === undefined) {
    await playitApiService.ask('tunnels_enable', { tunnel_id: tunnelId, enabled: isOn });
  } else {
    await playitApiService.ask('tunnels_update', {
      tunnel_id: tunnelId,
      local_ip: '127.0.0.1',
      local_port: localPort,
      enabled: isOn,
      agent_id: getAgentId(),
    });
  }
  upsertTunnel({ tunnelId, localPort, tunnelType, status: isOn ? 'enabled' : 'disabled' });
}

/** Brings a tunnel at the service into the state that everybody together wants when its turn comes. */
const fulfil = (tunnelId: string, options?: TaskOptions): Promise<void> =>
  playitQueue.add(async () => {
    const all = wishesFor(tunnelId);
    if (all.length === 0) return; // done already, together with somebody else's
    try {
      await apply(tunnelId, all.reduce(merge));
    } catch (error) {
      if (isGone(error) && (await forgetIfDeleted(tunnelId))) wishes.delete(tunnelId);
      throw error;
    }
    drop(tunnelId, all);
  }, options);

/** Changes a tunnel. When that fails, nobody wants it any more, and what was wanted before still is. */
export async function changeTunnel(tunnelId: string, wish: TunnelWish): Promise<void> {
  wishes.set(tunnelId, [...wishesFor(tunnelId), wish]);
  try {
    await fulfil(tunnelId);
  } finally {
    drop(tunnelId, [wish]);
  }
}

/** Changes a tunnel, be it later: answers as the first attempt ends, and tries again by itself. */
export async function insistOnTunnel(tunnelId: string, wish: TunnelWish): Promise<void> {
  wishes.set(tunnelId, [...wishesFor(tunnelId), wish]);
  const once = () => fulfil(tunnelId, { retry: false });
  try {
    await once();
  } catch (error) {
    void keepTrying(`change of tunnel ${tunnelId}`, once);
    throw error;
  }
}
