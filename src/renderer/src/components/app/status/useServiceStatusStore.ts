import { create } from 'zustand';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import {
  type PlayitServiceStatus,
  type ProductStatus,
  readPlayitStatus,
  readProductStatus,
} from './service-status';

interface ServiceStatusState extends ProductStatus {
  /** Null until the tunnel service has answered. */
  readonly playitStatus: PlayitServiceStatus | null;
  /** The user has closed the banner. */
  readonly bannerDismissed: boolean;
  readonly isFetching: boolean;
  /** Never rejects: a service that does not answer keeps its last status. */
  readonly fetchStatus: () => Promise<void>;
  readonly dismissBanner: () => void;
}

/** The answer of a service, or undefined when the request failed. */
const answerOf = async (
  asked: Promise<{ readonly success: boolean; readonly data?: unknown }>,
): Promise<unknown> => {
  try {
    const answer = await asked;
    return answer.success ? (answer.data ?? undefined) : undefined;
  } catch {
    return undefined;
  }
};

/** The status of the services that the application needs: the product's own and the tunnel service. */
export const useServiceStatusStore = create<ServiceStatusState>()((set, get) => ({
  quorlStatus: 'unknown',
  quorlStatusName: '',
  activeIncidents: [],
  isQuorlDown: false,
  playitStatus: null,
  bannerDismissed: false,
  isFetching: false,
  fetchStatus: async () => {
    if (get().isFetching) return;
    set({ isFetching: true });
    const { invoke } = host().ipc;
    const [overview, feed] = await Promise.all([
      answerOf(invoke(IPC_CHANNELS.GET_PRODUCT_STATUS)),
      answerOf(invoke(IPC_CHANNELS.GET_PLAYIT_STATUS_FEED)),
    ]);
    set((before) => ({
      ...(overview !== undefined && readProductStatus(overview, before)),
      ...(feed !== undefined && { playitStatus: readPlayitStatus(feed) }),
      isFetching: false,
    }));
  },
  dismissBanner: () => set({ bannerDismissed: true }),
}));
