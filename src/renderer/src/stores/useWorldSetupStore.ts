import { create } from 'zustand';

interface Fields {
  readonly selectedTab: 'create' | 'import';
  readonly isImporting: boolean;
  readonly worldImported: boolean;
}

interface WorldSetupState extends Fields {
  readonly setSelectedTab: (selectedTab: Fields['selectedTab']) => void;
  readonly setIsImporting: (isImporting: boolean) => void;
  readonly setWorldImported: (worldImported: boolean) => void;
  readonly reset: () => void;
}

const INITIAL: Fields = { selectedTab: 'create', isImporting: false, worldImported: false };

/** Where the wizard's world step stands. */
export const useWorldSetupStore = create<WorldSetupState>()((set) => ({
  ...INITIAL,
  setSelectedTab: (selectedTab) => set({ selectedTab }),
  setIsImporting: (isImporting) => set({ isImporting }),
  setWorldImported: (worldImported) => set({ worldImported }),
  reset: () => set(INITIAL),
}));
