import { create } from 'zustand';
import { readLocal, writeLocal } from '../lib/local-store';
import { useServerListStore } from './useServerListStore';

export const MAX_PINNED_SERVERS = 4;

const STORAGE_KEY = 'vezorivarive-pinned-servers-v1';

interface PinnedServersState {
  /** In the order in which the user pinned them. */
  readonly pinnedServerIds: readonly string[];
  readonly isPinned: (serverId: string) => boolean;
  /** Returns false when the limit of pins is reached. */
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

/** Pins of deleted servers do not count towards the limit, since the user could not remove them. */
function pinsOfListedServers(pinned: readonly string[]): readonly string[] {
  const { servers } = useServerListStore.getState();
  if (servers.length === 0) return pinned; // the list may not have arrived yet
  const listed = new Set(servers.map(({ id }) => id));
  return pinned.filter((id) => listed.has(id));
}

/** The pinned servers of this computer, stored beyond the window's life. */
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
