import { create } from 'zustand';
import type { ServerRecord } from '#shared/types/server-record';
import { keepUnchanged } from '../lib/same-data';

interface ServerListState {
  /** As the host last sent them. A record that says what it said before is the same object as before. */
  readonly servers: readonly ServerRecord[];
  /** "NONE" when the host said that there are no servers; null also while the list has not arrived yet. */
  readonly serverListMarker: 'NONE' | null;
  readonly setServers: (servers: readonly ServerRecord[] | 'NONE') => void;
}

export const useServerListStore = create<ServerListState>()((set) => ({
  servers: [],
  serverListMarker: null,
  setServers: (servers) =>
    set((state) =>
      servers === 'NONE'
        ? { servers: [], serverListMarker: 'NONE' }
        : { servers: keepUnchanged(state.servers, servers, ({ id }) => id), serverListMarker: null },
    ),
}));
