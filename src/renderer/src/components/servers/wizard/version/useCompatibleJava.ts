/*
 * Asks the host whether the chosen Java suits the server's version, and derives the list of
 * runtimes, a replacement and a message from the answer. One effect sends the check when its
 * inputs change and stores the result together with them. A second effect hands a better runtime
 * to `take`, and the caller has to store it so that the next render starts from it.
 */
import { useEffect, useState } from 'react';
import type { WizardConfig } from '#shared/types/wizard-config';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import {
  type JavaChoiceBy,
  type NeededJava,
  type OfferedJava,
  offeredJavas,
  replacementJava,
} from './java-rules';
import { useInstalledJavas } from './useInstalledJavas';

interface JavaCheck extends NeededJava {
  /** The choices that this result belongs to. */
  readonly inputs: string;
  readonly fits: boolean;
}

interface Server extends Pick<WizardConfig, 'javaPath' | 'javaMajorVersion'> {
  readonly serverType?: string;
  readonly versionId: string | undefined;
  readonly by: JavaChoiceBy;
}

export interface JavaOffer {
  /** Undefined while loading. */
  readonly offered: readonly OfferedJava[] | undefined;
  /**
   * From the last successful check, which may belong to earlier choices while a new one runs.
   */
  readonly needs: NeededJava | undefined;
  /** Why the chosen Java cannot run the server, or why that could not be checked. */
  readonly problem: string | undefined;
  readonly isChecking: boolean;
}

/** The text about a Java that does not support the version. */
function useIncompatibleText() {
  const { t } = useTranslation('setup');
  return ({ lowestCompatibleVersion: lowest, highestCompatibleVersion: highest }: NeededJava) =>
    lowest === highest
      ? t('setup.java.needsOne', { version: lowest })
      : t('setup.java.needsBetween', { lowest, highest });
}

/** The runtimes for a server. `take` receives one that fits better than the current one. */
export function useCompatibleJava(server: Server, take: (java: OfferedJava) => void): JavaOffer {
  const { t } = useTranslation('setup');
  const { serverType, versionId, javaPath, javaMajorVersion = 0, by } = server;
  const installed = useInstalledJavas();
  const [findings, setFindings] = useState<JavaCheck>();
  const [isChecking, setIsChecking] = useState(false);
  const [failedInputs, setFailedInputs] = useState<string>();
  const objection = useIncompatibleText();

  // The path is left out because the request carries only the major version: another runtime with
  // the same one needs no new check.
  const inputs = `${serverType} ${versionId} ${javaMajorVersion}`;
  useEffect(() => {
    if (!versionId) return;
    let isNewest = true;
    setIsChecking(true);
    setFailedInputs(undefined);
    host()
      .checkJavaCompatibility({ versionId, javaMajorVersion, serverType })
      .then(
        (answer) => {
          // Without a result, the current choice stays.
          if (!isNewest || !answer.success) return;
          setFindings({ ...answer.value, fits: answer.value.isCompatible, inputs });
        },
        () => isNewest && setFailedInputs(inputs),
      )
      .finally(() => isNewest && setIsChecking(false));
    return () => {
      isNewest = false;
      // The outdated request no longer clears this, and without a version no new one starts that
      // would.
      setIsChecking(false);
    };
  }, [versionId, javaMajorVersion, serverType, inputs]);

  const current = findings?.inputs === inputs ? findings : undefined;
  // Read from the last result even if it is outdated, so that the list keeps the required runtime
  // during a new check. For a range of 21 to 25, this is 21.
  const needed = findings?.lowestCompatibleVersion;
  const offered = offeredJavas(installed ?? [], needed, javaPath);
  // Before the installed runtimes are known, the list holds only placeholders, and jdk-21 could be
  // taken although 21 is installed.
  const better =
    installed && current && needed !== undefined
      ? replacementJava(server, offered, { needed, fits: current.fits, by })
      : undefined;
  // Runs after each render, so `take` is called again until `server` carries the new choice.
  useEffect(() => {
    if (better) take(better);
  });

  // No objection is shown while a replacement is about to be taken, or when no Java is chosen.
  const incompatibleText = current && !current.fits && !better && javaPath ? objection(current) : undefined;
  return {
    offered: installed ? offered : undefined,
    needs: findings,
    problem: failedInputs === inputs ? t('setup.java.failedCheck') : incompatibleText,
    isChecking,
  };
}
