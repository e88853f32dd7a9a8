import { create } from 'zustand';
import type { ContentSource } from '#shared/types/content';
import type { PackSearch } from './pack-search';

interface ModpackSearchState extends PackSearch {
  readonly source: ContentSource | 'all';
  readonly change: (change: Partial<PackSearch & Pick<ModpackSearchState, 'source'>>) => void;
}

/** What the user looks for among the packs. It lasts while other steps and screens are shown. */
export const useModpackSearchStore = create<ModpackSearchState>()((set) => ({
  query: '',
  games: [],
  loaders: [],
  source: 'all',
  change: (change) => set(change),
}));
