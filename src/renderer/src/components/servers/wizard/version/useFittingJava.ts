import { useEffect, useState } from 'react';
import type { WizardConfig } from '#shared/types/wizard-config';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { betterJava, type NeededJava, type OfferedJava, offeredJavas } from './java-rules';
import { useInstalledJavas } from './useInstalledJavas';

interface Findings extends NeededJava {
  /** About which choices this was found out. */
  readonly about: string;
  readonly fits: boolean;
}

interface Server extends Pick<WizardConfig, 'javaPath' | 'javaMajorVersion'> {
  readonly serverType?: string;
  readonly versionId: string | undefined;
  /** The user has chosen this Java; no other takes its place. */
  readonly isByHand: boolean;
}

export interface JavaOffer {
  /** Undefined while they are looked for. */
  readonly offered: readonly OfferedJava[] | undefined;
  readonly needs: NeededJava | undefined;
  /** Why the chosen one does not run the server, or why nobody knows whether it does. */
  readonly problem: string | undefined;
  readonly isChecking: boolean;
}

/** What to say about a Java that does not run the version. */
function useObjection() {
  const { t } = useTranslation('setup');
  return ({ lowestCompatibleVersion: lowest, highestCompatibleVersion: highest }: NeededJava) =>
    lowest === highest
      ? t('setup.java.needsOne', { version: lowest })
      : t('setup.java.needsBetween', { lowest, highest });
}

/** The runtimes from which a server can have one. `take` gets the one that fits better than the present one. */
export function useFittingJava(server: Server, take: (java: OfferedJava) => void): JavaOffer {
  const { t } = useTranslation('setup');
  const { serverType, versionId, javaPath, javaMajorVersion = 0, isByHand } = server;
  const installed = useInstalledJavas();
  const [findings, setFindings] = useState<Findings>();
  const [isChecking, setIsChecking] = useState(false);
  const [failedAbout, setFailedAbout] = useState<string>();
  const objection = useObjection();

  const about = `${serverType} ${versionId} ${javaMajorVersion}`;
  useEffect(() => {
    if (!versionId) return;
    let isNewest = true;
    setIsChecking(true);
    setFailedAbout(undefined);
    host()
      .checkJavaCompatibility({ versionId, javaMajorVersion, serverType })
      .then(
        (answer) => {
          // Of what nobody can tell, nothing is held against the choice.
          if (!isNewest || !answer.success) return;
          setFindings({ ...answer.value, fits: answer.value.isCompatible, about });
        },
        () => isNewest && setFailedAbout(about),
      )
      .finally(() => isNewest && setIsChecking(false));
    return () => {
      isNewest = false;
      setIsChecking(false);
    };
  }, [versionId, javaMajorVersion, serverType, about]);

  const current = findings?.about === about ? findings : undefined;
  const needed = findings?.lowestCompatibleVersion;
  const offered = offeredJavas(installed ?? [], needed, javaPath);
  const better =
    installed && current && needed !== undefined
      ? betterJava(server, offered, { needed, fits: current.fits, isByHand })
      : undefined;
  useEffect(() => {
    if (better) take(better);
  });

  const misfit = current && !current.fits && !better && javaPath ? objection(current) : undefined;
  return {
    offered: installed ? offered : undefined,
    needs: findings,
    problem: failedAbout === about ? t('setup.java.failedCheck') : misfit,
    isChecking,
  };
}
