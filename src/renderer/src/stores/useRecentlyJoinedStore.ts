import { create } from 'zustand';
import type { RecentlyJoinedServer } from '#shared/types/backend-rows';

interface RecentlyJoinedState {
  /** Servers of other users that the user has joined, the latest first. */
  readonly servers: readonly RecentlyJoinedServer[];
  readonly setServers: (servers: readonly RecentlyJoinedServer[]) => void;
}

export const useRecentlyJoinedStore = create<RecentlyJoinedState>()((set) => ({
  servers: [],
  setServers: (servers) => set({ servers }),
}));
