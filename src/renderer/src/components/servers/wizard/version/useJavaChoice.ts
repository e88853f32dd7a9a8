/*
 * Connects the Java in the wizard's config with the check done by useCompatibleJava. The server
 * type, game version and current Java go in from the config store, and a Java handed to the
 * callback is written back there. The problem and the checking state are copied into the version
 * selector store, where other components can read them.
 */
import { useEffect } from 'react';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import type { OfferedJava } from './java-rules';
import { useCompatibleJava } from './useCompatibleJava';

const choosing = ({ path, version, majorVersion }: Omit<OfferedJava, 'isQuorlJava' | 'is32Bit'>) => ({
  javaPath: path,
  javaVersion: version,
  javaMajorVersion: majorVersion,
});

/** The Java of the wizard's server. A suitable one is selected automatically until the user chooses. */
export function useJavaChoice() {
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion: versionId, javaPath, javaMajorVersion } = config;
  const isByHand = useVersionSelectorStore((state) => state.isJavaByHand);
  const isFromEarlier = useServerConfigStore(({ javaByHand }) => javaByHand?.javaPath === javaPath);
  const by = isByHand ? 'user' : isFromEarlier ? 'user earlier' : 'application';
  const offer = useCompatibleJava({ serverType, versionId, javaPath, javaMajorVersion, by }, (java) =>
    updateConfig(choosing(java)),
  );
  const { problem, isChecking } = offer;
  // A solved problem arrives as undefined and so clears the earlier error.
  useEffect(() => {
    useVersionSelectorStore.getState().setJavaCompatibilityError(problem);
  }, [problem]);
  useEffect(() => {
    const { setIsCheckingJavaCompatibility } = useVersionSelectorStore.getState();
    setIsCheckingJavaCompatibility(isChecking);
    // Without this reset, the store would still report a check after the component has unmounted.
    return () => setIsCheckingJavaCompatibility(false);
  }, [isChecking]);

  const choose = (java: Parameters<typeof choosing>[0]) => {
    // Set before the config changes, so that the new path already counts as the user's.
    useVersionSelectorStore.getState().setIsJavaByHand(true);
    updateConfig(choosing(java));
  };
  return { ...offer, javaPath, javaMajorVersion, choose };
}
