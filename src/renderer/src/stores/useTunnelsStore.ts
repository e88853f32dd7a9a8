import { create } from 'zustand';
import type { TunnelGlobalMeta, TunnelInfo } from '#shared/types/tunnels';
import { keepUnchanged } from '../lib/same-data';

interface TunnelsState {
  /** Every tunnel of the account, as the host last sent them. */
  readonly tunnels: readonly TunnelInfo[];
  /** What is known of the account. What is not sent again stays, but for the failure. */
  readonly meta: TunnelGlobalMeta;
  readonly setTunnels: (tunnels: readonly TunnelInfo[], meta?: TunnelGlobalMeta) => void;
}

const known = (meta: TunnelGlobalMeta): TunnelGlobalMeta =>
  Object.fromEntries(Object.entries(meta).filter(([, value]) => value !== undefined && value !== null));

export const useTunnelsStore = create<TunnelsState>()((set) => ({
  tunnels: [],
  meta: {},
  setTunnels: (tunnels, meta = {}) =>
    set((state) => ({
      tunnels: keepUnchanged(state.tunnels, tunnels, ({ tunnelId }) => tunnelId),
      // What was wrong with the agent is over when it is not told again.
      meta: { ...state.meta, ...known(meta), agentFailure: meta.agentFailure },
    })),
}));

/** Whether this computer has an account at the tunnel service, be it a guest's. */
export const isAccountLinked = ({ tunnels, meta }: Pick<TunnelsState, 'tunnels' | 'meta'>): boolean =>
  meta.accountStatus ? meta.accountStatus !== 'unlinked' : tunnels.length > 0;
