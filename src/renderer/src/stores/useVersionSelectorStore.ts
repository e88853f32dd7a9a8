import { create } from 'zustand';

interface Fields {
  readonly showSnapshots: boolean;
  /** The version of the game that the user has chosen: every other one came by itself and may change again. */
  readonly versionByHand: string | undefined;
  readonly isCheckingJavaCompatibility: boolean;
  /** Why the chosen Java does not run the chosen version; empty once the user goes on in spite of it. */
  readonly javaCompatibilityError: string | undefined;
  /** The user has chosen the Java of this server; no other takes its place. */
  readonly isJavaByHand: boolean;
  /** Servers of the chosen version need protection from the hole in the log library. */
  readonly isLog4jVulnerable: boolean;
}

interface VersionSelectorState extends Fields {
  readonly setShowSnapshots: (showSnapshots: boolean) => void;
  readonly setVersionByHand: (versionByHand: string) => void;
  readonly setIsCheckingJavaCompatibility: (isCheckingJavaCompatibility: boolean) => void;
  readonly setJavaCompatibilityError: (javaCompatibilityError: string | undefined) => void;
  readonly setIsJavaByHand: (isJavaByHand: boolean) => void;
  readonly setIsLog4jVulnerable: (isLog4jVulnerable: boolean) => void;
  readonly reset: () => void;
}

const INITIAL: Fields = {
  showSnapshots: false,
  versionByHand: undefined,
  isCheckingJavaCompatibility: false,
  javaCompatibilityError: undefined,
  isJavaByHand: false,
  isLog4jVulnerable: false,
};

/** What several screens know of the choice of a version. The choice itself stands in the wizard's configuration. */
export const useVersionSelectorStore = create<VersionSelectorState>()((set) => ({
  ...INITIAL,
  setShowSnapshots: (showSnapshots) => set({ showSnapshots }),
  setVersionByHand: (versionByHand) => set({ versionByHand }),
  setIsCheckingJavaCompatibility: (isCheckingJavaCompatibility) => set({ isCheckingJavaCompatibility }),
  setJavaCompatibilityError: (javaCompatibilityError) => set({ javaCompatibilityError }),
  setIsJavaByHand: (isJavaByHand) => set({ isJavaByHand }),
  setIsLog4jVulnerable: (isLog4jVulnerable) => set({ isLog4jVulnerable }),
  reset: () => set(INITIAL),
}));
