/*
 * Passes sign-in links that arrive from the host back to it for processing, and shows the result.
 * A link goes first without consent; if the host refuses it as not asked for, the link is kept and
 * a dialog asks the user, whose agreement sends the same link again with consent. The welcome
 * message is separate: it follows the host's signed-in event, not the answer to a link.
 */
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { failureText, toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { failureIn } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { showSignInWarnings } from './sign-in-warnings';

/** Completes sign-ins from a browser or an e-mail link, and welcomes the user. */
export function SignInLinks() {
  const { t } = useTranslation('common');
  /**
   * A link that the user did not request here. It needs a confirmation, because any web page can open such a
   * link.
   */
  const [unrequested, setUnrequested] = useState({ link: '', text: '' });
  const [isAsking, setIsAsking] = useState(false);
  const { isBusy: isSigningIn, during } = useBusy();

  // The refusal must be checked before the throw, or it would end as an error toast instead of a
  // question. Other failed answers are thrown, so that they share the `catch` with a call that
  // itself fails.
  const signIn = async (link: string, isAgreed: boolean) => {
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.AUTH_PROCESS_DEEP_LINK, link, isAgreed);
      if (answer.success) return showSignInWarnings(answer);
      if (failureIn(answer).code !== 'signInLinkUnasked') throw answer;
      setUnrequested({ link, text: failureText(answer) });
      setIsAsking(true);
    } catch (problem) {
      toastFailure(t('auth.linkFailed'), problem);
    }
  };
  const takeLink = useStableCallback((link: string) => signIn(link, false));
  useEffect(
    () => host().ipc.on(IPC_CHANNELS.SUPABASE_AUTH_CALLBACK, (link) => void takeLink(link)),
    [takeLink],
  );

  const onSignedIn = useStableCallback(() =>
    toast.success(t('auth.welcomeBack'), { description: t('auth.signedInSuccess') }),
  );
  useEffect(() => host().ipc.on(IPC_CHANNELS.AUTH_SIGNED_IN, onSignedIn), [onSignedIn]);

  // The question closes after a failure too, as `signIn` reports its errors in a toast and does
  // not throw.
  const agree = async () => {
    await during(() => signIn(unrequested.link, true));
    setIsAsking(false);
  };
  return (
    <Dialog
      open={isAsking}
      onOpenChange={setIsAsking}
      width="small"
      title={t('auth.isYourAccount')}
      description={unrequested.text}
      footer={
        <>
          <Button variant="main" onClick={() => setIsAsking(false)}>
            {t('common.cancel')}
          </Button>
          <Button loading={isSigningIn} onClick={() => void agree()}>
            {t('auth.signIn')}
          </Button>
        </>
      }
    />
  );
}
