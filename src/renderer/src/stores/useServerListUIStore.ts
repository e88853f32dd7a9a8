import { create } from 'zustand';

export type StatusFilter = 'online' | 'starting' | 'offline';

export type ServerListSort =
  | 'default'
  | 'status'
  | 'name-asc'
  | 'name-desc'
  | 'last-active'
  | 'least-active'
  | 'newest-first'
  | 'oldest-first';

interface ServerListUIState {
  readonly searchQuery: string;
  /** None, like all of them, filters nothing. */
  readonly statusFilters: readonly StatusFilter[];
  /** Lowest and highest place in the list that `extractUniqueServerVersions` gives; null is the whole of it. */
  readonly versionRange: readonly [low: number, high: number] | null;
  readonly sortBy: ServerListSort;
  readonly setSearchQuery: (searchQuery: string) => void;
  readonly toggleStatusFilter: (status: StatusFilter) => void;
  readonly setVersionRange: (versionRange: readonly [low: number, high: number] | null) => void;
  readonly setSortBy: (sortBy: ServerListSort) => void;
  /** The search stays. */
  readonly resetFilters: () => void;
}

const UNFILTERED = { statusFilters: [], versionRange: null, sortBy: 'status' } as const;

/** What the home list looks for and how it is sorted, kept while the user is on another screen. */
export const useServerListUIStore = create<ServerListUIState>()((set) => ({
  searchQuery: '',
  ...UNFILTERED,
  setSearchQuery: (searchQuery) => set({ searchQuery }),
  toggleStatusFilter: (status) =>
    set(({ statusFilters }) => ({
      statusFilters: statusFilters.includes(status)
        ? statusFilters.filter((other) => other !== status)
        : [...statusFilters, status],
    })),
  setVersionRange: (versionRange) => set({ versionRange }),
  setSortBy: (sortBy) => set({ sortBy }),
  resetFilters: () => set(UNFILTERED),
}));
