import { create } from 'zustand';
import type { TunnelGlobalMeta, TunnelInfo } from '#shared/types/tunnels';
import { keepUnchanged } from '../lib/same-data';

interface TunnelsState {
  /** All tunnels of the account, as last sent by the host. */
  readonly tunnels: readonly TunnelInfo[];
  /** All that the host knows about the account. */
  readonly meta: TunnelGlobalMeta;
  readonly setTunnels: (tunnels: readonly TunnelInfo[], meta?: TunnelGlobalMeta) => void;
}

export const useTunnelsStore = create<TunnelsState>()((set) => ({
  tunnels: [],
  meta: {},
  setTunnels: (tunnels, meta = {}) =>
    set((state) => ({ tunnels: keepUnchanged(state.tunnels, tunnels, ({ tunnelId }) => tunnelId), meta })),
}));

/** Whether this computer has an account at the tunnel service, including a guest account. */
export const isAccountLinked = ({ tunnels, meta }: Pick<TunnelsState, 'tunnels' | 'meta'>): boolean =>
  meta.accountStatus ? meta.accountStatus !== 'unlinked' : meta.hasKey === true || tunnels.length > 0;
