/*
 * Shows one advisory in a dialog with two stages, first the warning and then the confirmation.
 * Each button, and also closing the dialog, goes through `act`, which sends the action to the
 * host. The component does not change the stage or close itself: it shows whatever `advisory` its
 * parent passes next. The action in progress and a failure are stored with the question they
 * belong to, so they do not carry over to the next one.
 */
import { useEffect, useRef, useState } from 'react';
import type { JavaSecurityAction, JavaSecurityAdvisory } from '#shared/types/contract/servers/running';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';

/** The second click of a double click must not answer a question that has just replaced another. */
const SETTLE_MS = 600;

/** Asks whether to start a server with a Java version of unknown security, and asks again to confirm. */
export function JavaSecurityQuestion({ advisory }: { readonly advisory: JavaSecurityAdvisory }) {
  const { t } = useTranslation('common');
  // The stage is part of the key, so the confirmation counts as a new question although the
  // advisory's id is the same.
  const question = `${advisory.id} ${advisory.stage}`;
  // Holding the question beside the action lets a new question be answered even while the answer
  // to the former one is still on its way.
  const [asked, setAsked] = useState<{ readonly question: string; readonly action: JavaSecurityAction }>();
  const [failedQuestion, setFailedQuestion] = useState<string>();
  const shownAt = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the delay starts again for each question.
  useEffect(() => {
    shownAt.current = performance.now();
  }, [question]);

  const act = async (action: JavaSecurityAction) => {
    // Ignores a second action while the first is in progress, and any action too soon after the
    // question appeared: one after 200 ms is dropped, one after 700 ms is sent. Closing the dialog
    // is subject to the same rule.
    if (asked?.question === question || performance.now() - shownAt.current < SETTLE_MS) return;
    setAsked({ question, action });
    setFailedQuestion(undefined);
    // A rejection is caught here and becomes the alert in the dialog, so `act` itself does not
    // reject.
    await host()
      .ipc.invoke(IPC_CHANNELS.JAVA_SECURITY_ACTION, advisory.id, action)
      .catch(() => setFailedQuestion(question));
    // Reached after a failure as well, which makes the buttons usable again for another try.
    setAsked(undefined);
  };
  // Only the pressed button shows that it is loading. The others are not disabled meanwhile, but
  // `act` ignores their clicks.
  const button = (action: JavaSecurityAction, label: string, variant: 'plain' | 'danger' = 'plain') => (
    <Button
      variant={variant}
      loading={asked?.question === question && asked.action === action}
      disabled={action === 'files' && !advisory.canOpenFiles}
      onClick={() => void act(action)}
    >
      {label}
    </Button>
  );

  // Any stage other than `advisory` is shown as the confirmation, with the buttons to go back or
  // to start.
  const isAdvisory = advisory.stage === 'advisory';
  return (
    <Dialog
      open
      onOpenChange={() => void act('cancel')}
      title={t(isAdvisory ? 'javaSecurity.title' : 'javaSecurity.confirmTitle')}
      description={t(isAdvisory ? 'javaSecurity.description' : 'javaSecurity.confirmDescription')}
      footer={
        isAdvisory ? (
          <>
            {button('cancel', t('javaSecurity.cancel'))}
            {button('request-start', t('javaSecurity.startAnyway'), 'danger')}
          </>
        ) : (
          <>
            {button('back', t('javaSecurity.back'))}
            {button('confirm-start', t('javaSecurity.confirmStart'), 'danger')}
          </>
        )
      }
    >
      <div className="flex flex-col gap-3">
        <p className="font-semibold">{advisory.serverName}</p>
        {isAdvisory && (
          <>
            <p>
              {t(
                advisory.reason === 'custom-script'
                  ? 'javaSecurity.customScript'
                  : 'javaSecurity.verificationFailed',
              )}
            </p>
            <p className="text-muted">{t('javaSecurity.remediation')}</p>
            <div className="flex flex-wrap gap-2">
              {button('blog', t('javaSecurity.readBlog'))}
              {button('files', t('javaSecurity.openFiles'))}
            </div>
            {!advisory.canOpenFiles && <p className="text-muted">{t('javaSecurity.remoteFiles')}</p>}
          </>
        )}
        {failedQuestion === question && (
          <p role="alert" className="text-danger">
            {t('javaSecurity.actionFailed')}
          </p>
        )}
      </div>
    </Dialog>
  );
}
