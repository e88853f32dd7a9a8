import { create } from 'zustand';
import type { ServerRecord } from '#shared/types/server-record';
import { keepUnchanged } from '../lib/same-data';

interface ServerListState {
  /** As last sent by the host. Unchanged records keep their identity. */
  readonly servers: readonly ServerRecord[];
  /** "NONE" when the host reported that there are no servers; null also until the list has arrived. */
  readonly serverListMarker: 'NONE' | null;
  readonly setServers: (servers: readonly ServerRecord[] | 'NONE') => void;
}

/** Whether the list has arrived. Until then, nothing is known about the servers on this computer. */
export const selectIsListKnown = ({ servers, serverListMarker }: ServerListState): boolean =>
  servers.length > 0 || serverListMarker !== null;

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
