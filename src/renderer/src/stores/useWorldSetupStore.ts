import { create } from 'zustand';

interface Fields {
  readonly selectedTab: 'create' | 'import';
  readonly isImporting: boolean;
  /** Of the game that last played the world that comes along. */
  readonly importedWorldVersion: string | undefined;
  /** What of that world stays behind, since it is only linked there. */
  readonly partsElsewhere: readonly string[];
  /** What the server had before the user looked for a world to bring along. */
  readonly newWorldVersion: string | undefined;
  /** What it had with that world when the user turned to a new one again. */
  readonly versionWithWorld: string | undefined;
}

interface WorldSetupState extends Fields {
  readonly setSelectedTab: (selectedTab: Fields['selectedTab']) => void;
  readonly setIsImporting: (isImporting: boolean) => void;
  readonly setImportedWorldVersion: (importedWorldVersion: string | undefined) => void;
  readonly setPartsElsewhere: (partsElsewhere: readonly string[]) => void;
  readonly setNewWorldVersion: (newWorldVersion: string | undefined) => void;
  readonly setVersionWithWorld: (versionWithWorld: string | undefined) => void;
  readonly reset: () => void;
}

const INITIAL: Fields = {
  selectedTab: 'create',
  isImporting: false,
  importedWorldVersion: undefined,
  partsElsewhere: [],
  newWorldVersion: undefined,
  versionWithWorld: undefined,
};

/** Where the wizard's world step stands. The world itself stands in the wizard's configuration. */
export const useWorldSetupStore = create<WorldSetupState>()((set) => ({
  ...INITIAL,
  setSelectedTab: (selectedTab) => set({ selectedTab }),
  setIsImporting: (isImporting) => set({ isImporting }),
  setImportedWorldVersion: (importedWorldVersion) => set({ importedWorldVersion }),
  setPartsElsewhere: (partsElsewhere) => set({ partsElsewhere }),
  setNewWorldVersion: (newWorldVersion) => set({ newWorldVersion }),
  setVersionWithWorld: (versionWithWorld) => set({ versionWithWorld }),
  reset: () => set(INITIAL),
}));
