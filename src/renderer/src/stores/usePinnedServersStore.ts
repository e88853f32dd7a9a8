import { create } from 'zustand';
import { readLocal, writeLocal } from '../lib/local-store';
import { useServerListStore } from './useServerListStore';

export const MAX_PINNED_SERVERS = 4;

const STORAGE_KEY = 'vezorivarive-pinned-servers-v1';

interface PinnedServersState {
  /** In the order they were pinned. */
  readonly pinnedServerIds: readonly string[];
  readonly isPinned: (serverId: string) => boolean;
  /** False when there is no room for another pin. */
  readonly togglePin: (serverId: string) => boolean;
}

function storedPins(): readonly string[] {
  try {
    const stored: unknown = JSON.parse(readLocal(STORAGE_KEY) ?? '[]');
    return Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  } catch {
    return [];
  }
}

/** The pins that take up room. Those of deleted servers do not: nobody could take them off. */
function pinsOfListedServers(pinned: readonly string[]): readonly string[] {
  const { servers } = useServerListStore.getState();
  if (servers.length === 0) return pinned;
  const listed = new Set(servers.map(({ id }) => id));
  return pinned.filter((id) => listed.has(id));
}

/** The pinned servers of this computer; they outlive the window. */
export const usePinnedServersStore = create<PinnedServersState>()((set, get) => {
  const keep = (pinnedServerIds: readonly string[]) => {
    set({ pinnedServerIds });
    writeLocal(STORAGE_KEY, JSON.stringify(pinnedServerIds));
    return true;
  };
  return {
    pinnedServerIds: storedPins(),
    isPinned: (serverId) => get().pinnedServerIds.includes(serverId),
    togglePin: (serverId) => {
      const { pinnedServerIds } = get();
      if (pinnedServerIds.includes(serverId)) return keep(pinnedServerIds.filter((id) => id !== serverId));
      const others = pinsOfListedServers(pinnedServerIds);
      return others.length < MAX_PINNED_SERVERS && keep([...others, serverId]);
    },
  };
});
