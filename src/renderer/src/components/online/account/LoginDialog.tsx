import { useEffect, useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useOnOpen } from '../../../hooks/useOnOpen';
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

/** Each opening starts with a new state, and late answers to an earlier one are ignored. */
export function LoginDialog(props: Props) {
  const [opening, setOpening] = useState(0);
  useOnOpen(props.open, () => setOpening(opening + 1));
  return <SignIn key={opening} {...props} />;
}

function SignIn({ open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  /** The address that the code was sent to. */
  const [mailedTo, setMailedTo] = useState<string>();
  // Closes after any kind of sign-in: by code, by link or in the browser.
  useEffect(() => host().ipc.on(IPC_CHANNELS.AUTH_SIGNED_IN, () => onOpenChange(false)), [onOpenChange]);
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
      <LoginForm mailedTo={mailedTo} onMailedToChange={setMailedTo} />
    </Dialog>
  );
}
