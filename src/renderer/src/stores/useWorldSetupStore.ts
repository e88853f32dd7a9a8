import { create } from 'zustand';

interface Fields {
  readonly selectedTab: 'create' | 'import';
  readonly isImporting: boolean;
  /** The game version that last played the imported world. */
  readonly importedWorldVersion: string | undefined;
  /** Parts of that world that are not imported because they are links to other folders. */
  readonly partsElsewhere: readonly string[];
  /** The server's version before the user chose a world to import. */
  readonly newWorldVersion: string | undefined;
  /** The server's version with the imported world, before the user switched back to a new world. */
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

/** State of the wizard's world step. The chosen world is in the wizard's configuration. */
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
