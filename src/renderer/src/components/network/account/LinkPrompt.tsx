/*
 * Links the computer to an account in one of two ways, by a typed code or by a confirmation in the
 * browser. Both end in `link`, which sends the same IPC request with or without a code and sorts
 * the answer into over the limit, linked or failed. Closing the dialog doesn't stop a running
 * `link` call, so each call remembers the value of `opening` it began with and compares it when
 * the answer arrives. The two ways have separate busy states, which together mark the window as
 * having unsaved changes.
 */
import { ExternalLink } from 'lucide-react';
import { useRef, useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { useUnsavedChanges } from '../../../hooks/useUnsavedChanges';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { isAccountLinked, useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { Field } from '../../ui/Field';
import { Input } from '../../ui/Input';
import { Notice } from '../../ui/Notice';
import { openPlayitPage, PLAYIT_PAGES } from './playit-pages';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  /**
   * Called when the account has reached its limit of agents. `agentSecretKey` only refers to the new agent's key,
   * which stays in the host.
   */
  readonly onOverLimit: (agentSecretKey: string | undefined) => void;
}

/** Asks for the code that links this computer to an account of the tunnel service. */
export function LinkPrompt({ open, onClose, onOverLimit }: Props) {
  const { t } = useTranslation('dashboard');
  // Decides the lower part of the dialog: a warning that linking replaces the present account, or
  // the way to create a new one.
  const isLinked = useTunnelsStore(isAccountLinked);
  const [linkCode, setLinkCode] = useState('');
  const { isBusy: isConfirming, during } = useBusy();
  const [isWaiting, setIsWaiting] = useState(false);
  /** Changes when the dialog closes, so that late answers are ignored. */
  const opening = useRef(0);
  useUnsavedChanges(isConfirming || isWaiting); // the service creates an agent that only this run can use

  const link = async (accountSetupCode?: string) => {
    // If the count is 0 at the start and the user closes the dialog, it becomes 1. The old call
    // then sees 1 !== 0 and leaves a reopened dialog alone.
    const begun = opening.current;
    const isCancelled = () => opening.current !== begun;
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.LINK_PLAYIT_ACCOUNT, { accountSetupCode });
      // Checked before `success`, so an answer with this flag goes to the limit dialog whatever
      // else it says.
      if (answer.agent_over_limit) {
        if (!isCancelled()) close();
        // Runs even after the user has closed this dialog, because the agent still needs room in
        // the account. Closing comes first, so the two dialogs don't overlap.
        onOverLimit(answer.agent_secret_key);
      } else if (answer.success) {
        // Also shown after closing, since the account has been linked all the same. Only the
        // closing is skipped then, as it would hit a dialog opened later.
        toast(t('tunnels.playitAccount.toasts.accountLinked'), {
          description: t('tunnels.playitAccount.toasts.accountLinkedDesc'),
        });
        if (!isCancelled()) close();
      } else if (isCancelled()) {
        // The user has given up this attempt, so its failure is not reported.
        return;
      } else if (answer.failure) {
        toastFailure(t('tunnels.playitAccount.toasts.linkFailed'), answer);
      } else {
        // The service's full message may contain a key, so it is not shown.
        toast.error(t('tunnels.playitAccount.toasts.linkFailed'), {
          description: t('tunnels.playitAccount.toasts.linkCodeInvalid'),
        });
      }
    } catch (problem) {
      if (!isCancelled()) toastFailure(t('tunnels.playitAccount.toasts.linkFailed'), problem);
    }
  };
  const linkWithCode = async () => {
    const code = linkCode.trim();
    // A code of nothing but spaces is refused here, before any request is sent.
    if (!code) {
      return toast.error(t('tunnels.playitAccount.toasts.missingCode'), {
        description: t('tunnels.playitAccount.toasts.missingCodeDesc'),
      });
    }
    // `link` catches its own errors, so `during` only supplies the busy state and needs no failure
    // text.
    await during(() => link(code));
  };
  const linkInBrowser = async () => {
    setIsWaiting(true);
    const begun = opening.current;
    await link();
    // After a close, `close` has already reset the flag. Resetting it here too could end the
    // waiting state of a newer attempt.
    if (opening.current === begun) setIsWaiting(false);
  };
  /** A confirmation in the browser after closing has no effect. */
  const close = () => {
    // Makes every `link` call still running count as cancelled.
    opening.current += 1;
    setIsWaiting(false);
    // Sent on each close, including the one `link` makes after an answer. The result is not
    // awaited, so the dialog closes at once.
    void host().ipc.invoke(IPC_CHANNELS.CANCEL_PLAYIT_LINK);
    onClose();
  };

  return (
    <Dialog
      open={open}
      onOpenChange={close}
      title={t('tunnels.playitAccount.linkTitle')}
      footer={
        <Button variant="quiet" onClick={close}>
          {t('common.cancel')}
        </Button>
      }
    >
      <div className="flex flex-col gap-4">
        <Field
          label={t('tunnels.playitAccount.linkCodeLabel')}
          hint={t('tunnels.playitAccount.linkCodeDesc')}
        >
          <CodeRow
            value={linkCode}
            onChange={setLinkCode}
            isConfirming={isConfirming}
            onLink={() => void linkWithCode()}
          />
        </Field>
        <div className="flex items-center gap-3 text-xs text-muted before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
          {t('tunnels.playitAccount.or')}
        </div>
        <section className="flex items-center justify-between gap-4">
          <p className="text-muted">{t('tunnels.playitAccount.inBrowserDesc')}</p>
          <Button loading={isWaiting} onClick={() => void linkInBrowser()}>
            {t('tunnels.playitAccount.inBrowser')}
            <ExternalLink aria-hidden />
          </Button>
        </section>
        {isLinked ? (
          <Notice
            form="line"
            tone="warning"
            title={<span className="font-medium">{t('tunnels.playitAccount.linkReplaces')}</span>}
          />
        ) : (
          <section>
            <h3 className="font-medium">{t('tunnels.playitAccount.createNewAccount')}</h3>
            <p className="text-muted">
              {t('tunnels.playitAccount.visitPrefix')}
              <button
                type="button"
                onClick={() => openPlayitPage('newAccount')}
                className="inline rounded-sm text-left wrap-anywhere text-accent hover:underline"
              >
                {PLAYIT_PAGES.newAccount}
              </button>
              {t('tunnels.playitAccount.visitSuffix')}
            </p>
          </section>
        )}
      </div>
    </Dialog>
  );
}

interface CodeRowProps {
  readonly value: string;
  readonly onChange: (code: string) => void;
  readonly isConfirming: boolean;
  readonly onLink: () => void;
}

/**
 * Holds no state: the parent keeps the code as typed, and `linkWithCode` trims it on submission.
 */
function CodeRow({ value, onChange, isConfirming, onLink }: CodeRowProps) {
  const { t } = useTranslation('dashboard');
  return (
    <div className="flex gap-2">
      <Input
        mono
        placeholder={t('tunnels.playitAccount.linkCodePlaceholder')}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      <Button variant="main" loading={isConfirming} onClick={onLink}>
        {t(isConfirming ? 'tunnels.playitAccount.linking' : 'tunnels.playitAccount.link')}
      </Button>
    </div>
  );
}
