import { useEffect, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Dialog } from '../../ui/Dialog';
import { BlockPicture } from '../../ui/pictures/BlockPicture';
import { LoginForm } from './LoginForm';
import { LETTER_BOAT } from './letter-boat';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** How long the code in an e-mail is valid. */
const CODE_MS = 60 * 60_000;

/**
 * Each opening starts with a new state. Only the last e-mail is remembered while its code is valid, because the user may
 * close the dialog to read it, and the service sends no second one within a minute.
 */
export function LoginDialog(props: Props) {
  const [opening, setOpening] = useState(0);
  const [mail, setMail] = useState({ to: '', at: 0 });
  useOnOpen(props.open, () => {
    setOpening(opening + 1);
    if (Date.now() - mail.at > CODE_MS) setMail({ to: '', at: 0 });
  });
  const end = useStableCallback(() => {
    setMail({ ...mail, at: 0 }); // takes effect at the next opening, because the dialog is still visible
    props.onOpenChange(false);
  });
  // Closes after any kind of sign-in: by code, by link or in the browser.
  useEffect(() => host().ipc.on(IPC_CHANNELS.AUTH_SIGNED_IN, end), [end]);
  return (
    <SignIn
      key={opening}
      {...props}
      mailedTo={mail.to || undefined}
      onMailedToChange={(to = '') => setMail({ to, at: Date.now() })}
    />
  );
}

interface SignInProps extends Props {
  /** The address that the code was sent to. */
  readonly mailedTo: string | undefined;
  readonly onMailedToChange: (address: string | undefined) => void;
}

function SignIn({ open, onOpenChange, mailedTo, onMailedToChange }: SignInProps) {
  const { t } = useTranslation('common');
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="small"
      picture={<BlockPicture {...LETTER_BOAT} className="w-full" />}
      title={t('auth.signIn')}
      description={
        mailedTo === undefined ? (
          t('auth.enterEmailPrompt')
        ) : (
          <>
            {t('auth.emailedPrefix')} <strong className="break-words text-text">{mailedTo}</strong>
            {t('auth.emailedSuffix')}
          </>
        )
      }
    >
      <LoginForm mailedTo={mailedTo} onMailedToChange={onMailedToChange} />
    </Dialog>
  );
}
