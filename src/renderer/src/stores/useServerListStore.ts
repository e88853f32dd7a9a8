import { create } from 'zustand';
import type { ServerRecord } from '#shared/types/server-record';
import { isSameData } from '../lib/same-data';

interface ServerListState {
  /** As the host last sent them. A record that says what it said before is the same object as before. */
  readonly servers: readonly ServerRecord[];
  /** "NONE" when the host said that there are no servers; null also while the list has not arrived yet. */
  readonly serverListMarker: 'NONE' | null;
  readonly setServers: (servers: readonly ServerRecord[] | 'NONE') => void;
}

/** The host sends the whole list for every change; only the records that changed may draw their cards anew. */
function keepUnchanged(
  current: readonly ServerRecord[],
  next: readonly ServerRecord[],
): readonly ServerRecord[] {
  const known = new Map(current.map((server) => [server.id, server]));
  return next.map((server) => {
    const before = known.get(server.id);
    return before && isSameData(before, server) ? before : server;
  });
}

export const useServerListStore = create<ServerListState>()((set) => ({
  servers: [],
  serverListMarker: null,
  setServers: (servers) =>
    set((state) =>
      servers === 'NONE'
        ? { servers: [], serverListMarker: 'NONE' }
        : { servers: keepUnchanged(state.servers, servers), serverListMarker: null },
    ),
}));
