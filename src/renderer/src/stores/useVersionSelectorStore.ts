import { create } from 'zustand';

interface Fields {
  readonly showSnapshots: boolean;
  /** The game version that the user chose. Versions chosen automatically may still change. */
  readonly versionByHand: string | undefined;
  readonly isCheckingJavaCompatibility: boolean;
  /** Why the chosen Java cannot run the chosen version; empty after the user has decided to continue. */
  readonly javaCompatibilityError: string | undefined;
  /** The user chose this server's Java, so it is not replaced automatically. */
  readonly isJavaByHand: boolean;
  /** Whether the chosen version needs protection from the Log4j vulnerability. */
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

/**
 * State of the version choice that several screens share. The chosen version is in the wizard's
 * configuration.
 */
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
