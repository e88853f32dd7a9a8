import { create } from 'zustand';
import type { TunnelGlobalMeta, TunnelInfo } from '#shared/types/tunnels';
import { keepUnchanged } from '../lib/same-data';

interface TunnelsState {
  /** All tunnels of the account, as last sent by the host. */
  readonly tunnels: readonly TunnelInfo[];
  /**
   * Data about the account. Members that the host leaves out keep their value, except the agent's failure.
   */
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
      // A message without an agent failure means that the failure is over.
      meta: { ...state.meta, ...known(meta), agentFailure: meta.agentFailure },
    })),
}));

/** Whether this computer has an account at the tunnel service, including a guest account. */
export const isAccountLinked = ({ tunnels, meta }: Pick<TunnelsState, 'tunnels' | 'meta'>): boolean =>
  meta.accountStatus ? meta.accountStatus !== 'unlinked' : tunnels.length > 0;
