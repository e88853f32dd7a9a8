import { create } from 'zustand';
import type { MinecraftVersion } from '#shared/types/contract/servers/versions';

interface Fields {
  /** As the host lists them, newest first; empty while nobody has asked. */
  readonly versions: readonly MinecraftVersion[];
  readonly isLoading: boolean;
  readonly searchQuery: string;
  readonly showSnapshots: boolean;
  readonly isCheckingJavaCompatibility: boolean;
  /** Why the chosen Java does not run the chosen version; empty once the user goes on in spite of it. */
  readonly javaCompatibilityError: string | undefined;
  /** Servers of the chosen version need protection from the hole in the log library. */
  readonly isLog4jVulnerable: boolean;
}

interface VersionSelectorState extends Fields {
  readonly setVersions: (versions: Fields['versions']) => void;
  readonly setIsLoading: (isLoading: boolean) => void;
  readonly setSearchQuery: (searchQuery: string) => void;
  readonly setShowSnapshots: (showSnapshots: boolean) => void;
  readonly setIsCheckingJavaCompatibility: (isCheckingJavaCompatibility: boolean) => void;
  readonly setJavaCompatibilityError: (javaCompatibilityError: string | undefined) => void;
  readonly setIsLog4jVulnerable: (isLog4jVulnerable: boolean) => void;
  readonly reset: () => void;
}

const INITIAL: Fields = {
  versions: [],
  isLoading: false,
  searchQuery: '',
  showSnapshots: false,
  isCheckingJavaCompatibility: false,
  javaCompatibilityError: undefined,
  isLog4jVulnerable: false,
};

/** What several screens know of the choice of a version. The choice itself stands in the wizard's configuration. */
export const useVersionSelectorStore = create<VersionSelectorState>()((set) => ({
  ...INITIAL,
  setVersions: (versions) => set({ versions }),
  setIsLoading: (isLoading) => set({ isLoading }),
  setSearchQuery: (searchQuery) => set({ searchQuery }),
  setShowSnapshots: (showSnapshots) => set({ showSnapshots }),
  setIsCheckingJavaCompatibility: (isCheckingJavaCompatibility) => set({ isCheckingJavaCompatibility }),
  setJavaCompatibilityError: (javaCompatibilityError) => set({ javaCompatibilityError }),
  setIsLog4jVulnerable: (isLog4jVulnerable) => set({ isLog4jVulnerable }),
  reset: () => set(INITIAL),
}));
