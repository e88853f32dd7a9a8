import { create } from 'zustand';
import type { ContentSource } from '#shared/types/content';
import type { PackSearch } from './pack-search';

interface ModpackSearchState extends PackSearch {
  readonly source: ContentSource | 'all';
  readonly change: (change: Partial<PackSearch & Pick<ModpackSearchState, 'source'>>) => void;
}

/** The search for modpacks, kept while the user is on other steps and screens. */
export const useModpackSearchStore = create<ModpackSearchState>()((set) => ({
  query: '',
  gameVersions: [],
  loaders: [],
  source: 'all',
  change: (change) => set(change),
}));
