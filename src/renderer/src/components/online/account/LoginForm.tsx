/*
 * Runs the two steps of signing in by e-mail, with a Google button below both. The parent owns
 * `mailedTo`, and that value alone chooses the step: undefined asks for an address, a string asks
 * for the code sent to it. The e-mail requests go through `run`, which admits one at a time and
 * files a failure under the kind of work that caused it, so that the text appears beside the
 * matching control. The Google request stays outside `run` and reports its failures in a toast.
 */
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import { failureText, longTextOptions, toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { failureIn } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { CodeField } from '../../ui/CodeField';
import { CopyableAddress } from '../../ui/CopyableAddress';
import { Field } from '../../ui/Field';
import { Input } from '../../ui/Input';
import { Notice } from '../../ui/Notice';
import { GoogleLogo } from './GoogleLogo';
import { showSignInWarnings } from './sign-in-warnings';

type Work = 'send' | 'verify' | 'resend';

/**
 * Used both for the number of places in the code field and for the check before verifying, so the
 * two cannot disagree.
 */
const CODE_LENGTH = 6;

interface Props {
  /** The address that the code was sent to; without it, the user is asked for an address. */
  readonly mailedTo: string | undefined;
  readonly onMailedToChange: (address: string | undefined) => void;
}

/** Detects typing mistakes. Only the e-mail itself proves that the address is right. */
const MAIL_ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

/** Signs the user in with a code or a link from an e-mail, or with Google. */
export function LoginForm({ mailedTo, onMailedToChange }: Props) {
  const { t } = useTranslation('common');
  const [email, setEmail] = useState('');
  const [code, setCode] = useState('');
  const [running, setRunning] = useState<Work>();
  // Holds one failure at most. The next request, an edit of the code or a reset clears it.
  const [failure, setFailure] = useState<{ readonly work: Work; readonly text: string }>();
  /** The address of Google's page, for the user to copy if no browser could be opened. */
  const [unopened, setUnopened] = useState<string>();
  // Gives a control its own error only. After a failed resend, for example, `errorOf('resend')`
  // has the text and `errorOf('verify')` is undefined.
  const errorOf = (work: Work) => (failure?.work === work ? failure.text : undefined);

  /** Runs one request at a time. Resolves with undefined after a failure. */
  const run = async <Data extends object>(work: Work, ask: () => Promise<PlainResult<Data>>) => {
    // A refused call also resolves with undefined, so callers treat "busy" like "failed" and do
    // nothing further.
    if (running) return;
    setRunning(work);
    setFailure(undefined);
    try {
      const answer = await ask();
      // Throwing sends an unsuccessful answer down the same path as a rejected request.
      if (!answer.success) throw answer;
      return answer;
    } catch (problem) {
      const text = failureText(problem);
      setFailure({ work, text });
      if (work === 'send') toast.error(t('auth.errorSendingEmail'), longTextOptions(text));
    } finally {
      setRunning(undefined);
    }
  };
  // Shared by the first e-mail and the repeated one; `work` decides where a failure shows and how
  // "just sent" is judged below.
  const mail = (work: Work, address: string) =>
    run(work, async () => {
      const answer = await host().ipc.invoke(IPC_CHANNELS.AUTH_SEND_MAGIC_LINK, { email: address });
      // The code in that e-mail is valid, for example if the first answer was lost.
      const isSent = !answer.success && failureIn(answer).code === 'signInMailJustSent';
      // Only a first send may count "just sent" as success and move on to the code step. On a
      // resend the user is already there and expects a new e-mail, so the failure text is shown
      // instead.
      return work === 'send' && isSent ? { success: true } : answer;
    });

  const send = async () => {
    const address = email.trim();
    if (!MAIL_ADDRESS.test(address)) return setFailure({ work: 'send', text: t('auth.invalidEmail') });
    // The parent stores the address and passes it back as `mailedTo`, which replaces the address
    // step with the code step.
    if (await mail('send', address)) onMailedToChange(address);
  };
  const resend = async (address: string) => {
    if (!(await mail('resend', address))) return;
    // Reported again although the address is the same, because the parent restarts the validity
    // period of the code with each call.
    onMailedToChange(address);
    toast.success(t('auth.emailSent'), { description: t('auth.checkEmailDesc', { email: address }) });
  };
  const verify = async (address: string) => {
    if (code.length < CODE_LENGTH) return;
    const answer = await run('verify', () =>
      host().ipc.invoke(IPC_CHANNELS.AUTH_VERIFY_OTP, { email: address, token: code }),
    );
    // Nothing closes here. The dialog around this form listens for the signed-in event, which also
    // covers the other ways to sign in.
    if (answer) showSignInWarnings(answer);
  };
  // The form stays mounted when the step changes, so the old address, code and error would still
  // be there if they were not cleared by hand.
  const reset = () => {
    onMailedToChange(undefined);
    setEmail('');
    setCode('');
    setFailure(undefined);
  };
  const continueWithGoogle = async () => {
    try {
      const answer = await host().ipc.invoke(IPC_CHANNELS.AUTH_OAUTH_GOOGLE);
      if (!answer.success) throw answer;
      // An opened browser removes an earlier notice. Without one, the address is offered for
      // copying; if the answer has no address either, no notice appears.
      setUnopened(answer.isOpened ? undefined : (answer.url ?? undefined));
    } catch (problem) {
      toastFailure(t('auth.errorGoogleSignIn'), problem);
    }
  };

  return (
    <>
      {mailedTo === undefined ? (
        <Step key="address" onSubmit={send}>
          <Field label={t('auth.emailLabel')} error={errorOf('send')}>
            <Input
              type="email"
              name="email"
              autoComplete="email"
              required
              readOnly={running !== undefined}
              placeholder={t('auth.emailPlaceholder')}
              value={email}
              onChange={(event) => setEmail(event.target.value)}
              className="h-10"
            />
          </Field>
          <Button type="submit" variant="main" size="large" loading={running === 'send'}>
            {t(running === 'send' ? 'auth.sending' : 'auth.continueWithEmail')}
          </Button>
        </Step>
      ) : (
        <Step key="code" onSubmit={() => verify(mailedTo)}>
          <Field label={t('auth.enter6DigitCode')} hideLabel error={errorOf('verify')}>
            <CodeField
              length={CODE_LENGTH}
              value={code}
              onValueChange={(digits) => {
                // Keeps the digits on screen equal to those being verified.
                if (running) return;
                setCode(digits);
                setFailure(undefined);
              }}
            />
          </Field>
          <Button
            type="submit"
            variant="main"
            size="large"
            loading={running === 'verify'}
            disabled={code.length < CODE_LENGTH}
          >
            {t('auth.verify')}
          </Button>
          <LoginResendActions
            isResending={running === 'resend'}
            resendError={errorOf('resend')}
            onResend={() => void resend(mailedTo)}
            onReset={() => running || reset()}
          />
        </Step>
      )}
      <p className="my-5 flex items-center gap-3.5 text-xs text-muted before:h-px before:flex-1 before:bg-line-strong after:h-px after:flex-1 after:bg-line-strong">
        {t('auth.orContinueWith')}
      </p>
      <Button
        size="large"
        className="w-full"
        disabled={running !== undefined}
        onClick={() => void continueWithGoogle()}
      >
        <GoogleLogo />
        Google
      </Button>
      {unopened && (
        <Notice tone="warning" className="mt-3" title={t('auth.noBrowserTitle')}>
          <p className="text-muted">{t('auth.noBrowserDesc')}</p>
          <CopyableAddress address={unopened} className="max-w-full" />
        </Notice>
      )}
    </>
  );
}

interface StepProps {
  readonly onSubmit: () => Promise<unknown>;
  readonly children: ReactNode;
}

/** The first field of each step gets the focus. */
function Step({ onSubmit, children }: StepProps) {
  const form = useRef<HTMLFormElement>(null);
  // Runs on mounting only. The two steps have different keys, so React mounts a new form on each
  // change of step and the focus moves again.
  useEffect(() => form.current?.querySelector('input')?.focus(), []);
  const submit = (event: FormEvent) => {
    // Without this, the browser would submit the form itself and load a new page.
    event.preventDefault();
    void onSubmit();
  };
  return (
    <form ref={form} noValidate onSubmit={submit} className="flex flex-col gap-3 pt-1">
      {children}
    </form>
  );
}

interface ResendProps {
  readonly isResending: boolean;
  readonly resendError: string | undefined;
  readonly onResend: () => void;
  /**
   * The parent ignores this call while a request runs. Otherwise a resend that finishes after the
   * reset would bring the old address back.
   */
  readonly onReset: () => void;
}

/** Actions for users who have not received the code. */
function LoginResendActions({ isResending, resendError, onResend, onReset }: ResendProps) {
  const { t } = useTranslation('common');
  return (
    <div>
      <div className="-mx-2.5 flex flex-wrap justify-between">
        <Button variant="quiet" size="small" loading={isResending} onClick={onResend}>
          {t('auth.resendEmail')}
        </Button>
        <Button variant="quiet" size="small" onClick={onReset}>
          {t('auth.useDifferentEmail')}
        </Button>
      </div>
      {resendError && (
        <p role="alert" className="mt-1 text-center text-xs text-danger">
          {resendError}
        </p>
      )}
    </div>
  );
}
