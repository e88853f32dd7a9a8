/*
 * Shows the runtimes on offer, lets the user pick another one by hand, and explains a runtime that
 * does not fit. Both ways end in the same choose callback, and the chosen path and major version
 * come back as props. Only the progress and the failure of a manual pick are kept here.
 */
import { type ReactNode, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { WizardConfig } from '#shared/types/wizard-config';
import { failureText } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { useTranslation } from '../../../../locales/useTranslation';
import { Button } from '../../../ui/Button';
import { Card } from '../../../ui/Card';
import { Notice } from '../../../ui/Notice';
import { JavaSelect } from './JavaSelect';
import { isNotDownloaded, type OfferedJava } from './java-rules';
import type { JavaOffer } from './useCompatibleJava';

interface Props
  extends Pick<JavaOffer, 'offered' | 'needs' | 'problem'>,
    Pick<WizardConfig, 'javaPath' | 'javaMajorVersion'> {
  /**
   * The two flags are left out of the type, so the answer to a manual pick can be passed as well
   * as an entry of the list.
   */
  readonly choose: (java: Omit<OfferedJava, 'isQuorlJava' | 'is32Bit'>) => void;
  /** A way to solve the problem without choosing another Java. */
  readonly solution?: ReactNode;
}

/** The Java of a new server, and why it cannot run the server if it does not fit. */
export function JavaCard(props: Props) {
  const { offered, needs, problem, javaPath, javaMajorVersion, choose, solution } = props;
  const { t } = useTranslation('setup');
  const [isPicking, setIsPicking] = useState(false);
  const [refusal, setRefusal] = useState<string>();

  const pick = async () => {
    setIsPicking(true);
    // Removes the message of the previous attempt, so that it does not remain after a success or a
    // cancelled pick.
    setRefusal(undefined);
    try {
      const picked = await host().ipc.invoke(IPC_CHANNELS.JAVA_SELECT_MANUAL);
      // There are three outcomes: a success is chosen at once, a cancelled pick changes nothing,
      // and anything else leaves a message, with the reason if the host gave one.
      if (picked.success) choose(picked);
      else if (!picked.isCancelled) {
        setRefusal(picked.failure ? failureText(picked) : t('setup.world.javaSelectError'));
      }
    } catch {
      // The call itself failed, so there is no reason to show. The button ignores the promise of
      // pick, so without this catch the rejection would go unhandled.
      setRefusal(t('setup.world.javaSelectError'));
    } finally {
      // Runs after each outcome, so the button cannot stay in its loading state.
      setIsPicking(false);
    }
  };
  // While offered is undefined, the texts say that the search is running. An empty list already
  // counts as a result, with a count of 0. The path is left out when isNotDownloaded says so.
  return (
    <Card className="flex flex-col shadow-none">
      <div className="flex flex-col p-4">
        <h2 className="font-semibold">
          {t(offered ? 'setup.world.javaDetected' : 'setup.world.checkingJava')}
        </h2>
        <p className="min-h-8 text-xs text-muted">
          {offered
            ? t('setup.world.javaInstallations', { count: offered.length })
            : t('setup.world.populatingJava')}
        </p>
        <div className="mt-3">
          <JavaSelect javas={offered} needs={needs} selectedPath={javaPath} onValueChange={choose} />
        </div>
        {javaPath && !isNotDownloaded(javaPath) && (
          <p title={javaPath} className="selectable mt-3 truncate font-mono text-xs text-muted">
            {t('setup.world.javaPath', { path: javaPath })}
          </p>
        )}
        <Button
          variant="quiet"
          size="small"
          loading={isPicking}
          onClick={() => void pick()}
          className="mt-2 -ml-2.5 self-start"
        >
          {t(isPicking ? 'setup.world.javaSelecting' : 'setup.world.javaSelectManually')}
        </Button>
        {refusal && (
          <p role="alert" className="text-xs text-danger">
            {refusal}
          </p>
        )}
      </div>
      {problem && (
        <Notice form="foot" tone="warning" title={t('setup.world.javaCompatibilityError')}>
          <p>
            {problem}
            {javaMajorVersion && t('setup.java.currentSuffix', { version: javaMajorVersion })}
          </p>
          {solution && <p className="text-muted">{solution}</p>}
        </Notice>
      )}
    </Card>
  );
}
