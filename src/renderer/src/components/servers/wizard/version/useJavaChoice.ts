import { useEffect, useState } from 'react';
import type { CachedJavaEntry } from '#shared/types/contract/servers/java';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerConfigStore } from '../../../../stores/useServerConfigStore';
import { useVersionSelectorStore } from '../../../../stores/useVersionSelectorStore';
import { betterJava, type NeededJava, type OfferedJava, offeredJavas } from './java-rules';

/** The runtimes of this computer; undefined until somebody has looked. */
export function useInstalledJavas(): readonly CachedJavaEntry[] | undefined {
  const [installed, setInstalled] = useState<readonly CachedJavaEntry[]>();
  useEffect(() => {
    const { ipc, javaGetAllVersions } = host();
    const stop = ipc.on(IPC_CHANNELS.JAVA_LIST_UPDATED, ({ list }) => setInstalled(list));
    // What is known comes at once, and what the search finds follows the same way.
    const subscribed = ipc.invoke(IPC_CHANNELS.JAVA_LIST_SUBSCRIBE);
    subscribed.then(javaGetAllVersions).catch(() => setInstalled((known) => known ?? []));
    return () => {
      stop();
      void ipc.invoke(IPC_CHANNELS.JAVA_LIST_UNSUBSCRIBE).catch(() => {});
    };
  }, []);
  return installed;
}

const choosing = ({ path, version, majorVersion }: Omit<OfferedJava, 'isQuorlJava' | 'is32Bit'>) => ({
  javaPath: path,
  javaVersion: version,
  javaMajorVersion: majorVersion,
});

interface Findings extends NeededJava {
  /** About which choices this was found out. */
  readonly about: string;
  readonly fits: boolean;
}

/** What to say about a Java that does not run the version. */
function useObjection() {
  const { t } = useTranslation('setup');
  return ({ lowestCompatibleVersion: lowest, highestCompatibleVersion: highest }: NeededJava) =>
    lowest === highest
      ? t('setup.java.needsOne', { version: lowest })
      : t('setup.java.needsBetween', { lowest, highest });
}

/** The Java of the wizard's server. A fitting one is chosen by itself, until the user chooses. */
export function useJavaChoice() {
  const { t } = useTranslation('setup');
  const { config, updateConfig } = useServerConfigStore();
  const { serverType, selectedMinecraftVersion: versionId, javaPath, javaMajorVersion = 0 } = config;
  const installed = useInstalledJavas();
  const isByHand = useVersionSelectorStore((state) => state.isJavaByHand);
  const [findings, setFindings] = useState<Findings>();
  const objection = useObjection();

  const about = `${serverType} ${versionId} ${javaMajorVersion}`;
  useEffect(() => {
    const { setIsCheckingJavaCompatibility, setJavaCompatibilityError } = useVersionSelectorStore.getState();
    if (!versionId) return;
    let isNewest = true;
    setIsCheckingJavaCompatibility(true);
    host()
      .checkJavaCompatibility({ versionId, javaMajorVersion, serverType })
      .then(
        (answer) => {
          // Of what nobody can tell, nothing is held against the choice.
          if (!isNewest || !answer.success) return;
          setFindings({ ...answer.value, fits: answer.value.isCompatible, about });
        },
        () => isNewest && setJavaCompatibilityError(t('setup.java.failedCheck')),
      )
      .finally(() => isNewest && setIsCheckingJavaCompatibility(false));
    return () => {
      isNewest = false;
      setIsCheckingJavaCompatibility(false);
    };
  }, [versionId, javaMajorVersion, serverType, about, t]);

  const current = findings?.about === about ? findings : undefined;
  const needed = findings?.lowestCompatibleVersion;
  const offered = offeredJavas(installed ?? [], needed, javaPath);
  const better =
    installed && current && needed !== undefined
      ? betterJava(config, offered, { needed, fits: current.fits, isByHand })
      : undefined;
  useEffect(() => {
    if (better) updateConfig(choosing(better));
  });

  const problem = current && !current.fits && !better && javaPath ? objection(current) : undefined;
  useEffect(() => {
    useVersionSelectorStore.getState().setJavaCompatibilityError(problem);
  }, [problem]);

  const choose = (java: Parameters<typeof choosing>[0]) => {
    useVersionSelectorStore.getState().setIsJavaByHand(true);
    updateConfig(choosing(java));
  };
  return { offered: installed ? offered : undefined, needs: findings, problem, choose };
}
