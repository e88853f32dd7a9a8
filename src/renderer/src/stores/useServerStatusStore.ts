import { create } from 'zustand';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import type { ServerStatus } from '#shared/types/server-record';
import { isSameData } from '../lib/same-data';

export interface ServerStatusEntry {
  readonly status: ServerStatus;
  readonly version?: LiveStatus['version'];
  /** Without duplicates, in the order first seen. */
  readonly onlinePlayers: readonly string[];
  readonly reachability?: LiveStatus['reachability'];
  readonly ports?: LiveStatus['ports'];
  readonly outside?: LiveStatus['outside'];
  readonly lastEnd?: LiveStatus['lastEnd'];
}

const createDefaultLiveStatus = (): ServerStatusEntry => ({ status: 'offline', onlinePlayers: [] });

interface ServerStatusState {
  /** By server id. A server without an entry counts as offline. */
  readonly statuses: ReadonlyMap<string, ServerStatusEntry>;
  /** Changes the members that are present, also to undefined; the others stay. */
  readonly updateStatus: (serverId: string, updates: Partial<ServerStatusEntry>) => void;
}

/** The live state of each server as last sent by the host. */
export const useServerStatusStore = create<ServerStatusState>()((set) => ({
  statuses: new Map(),
  updateStatus: (serverId, updates) =>
    set((state) => {
      const before = state.statuses.get(serverId);
      const merged = { ...(before ?? createDefaultLiveStatus()), ...updates };
      const next = { ...merged, onlinePlayers: [...new Set(merged.onlinePlayers)] };
      if (before && isSameData(before, next)) return state;
      return { statuses: new Map(state.statuses).set(serverId, next) };
    }),
}));

export const isRunningOrStarting = (serverId: string): boolean =>
  ['online', 'starting'].includes(
    useServerStatusStore.getState().statuses.get(serverId)?.status ?? 'offline',
  );
