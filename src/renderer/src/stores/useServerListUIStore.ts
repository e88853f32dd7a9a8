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

/** Both versions are included. A missing one leaves that end open, also for versions that are added later. */
export interface VersionRange {
  readonly from?: string;
  readonly to?: string;
}

interface ServerListUIState {
  readonly searchQuery: string;
  /** An empty list shows every server. */
  readonly statusFilters: readonly StatusFilter[];
  readonly versionRange: VersionRange;
  readonly sortBy: ServerListSort;
  readonly setSearchQuery: (searchQuery: string) => void;
  readonly toggleStatusFilter: (status: StatusFilter) => void;
  readonly setVersionRange: (versionRange: VersionRange) => void;
  readonly setSortBy: (sortBy: ServerListSort) => void;
  /** Keeps the search text. */
  readonly resetFilters: () => void;
}

const UNFILTERED = { statusFilters: [], versionRange: {}, sortBy: 'status' } as const;

/** The search, filters and order of the server list, kept while the user is on another screen. */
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
