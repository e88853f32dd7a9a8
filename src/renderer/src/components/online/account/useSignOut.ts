import { useState } from 'react';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { attempt } from '../shared/attempt';

/** Signing out takes a moment: friends are told that the user is gone. */
export function useSignOut() {
  const { t } = useTranslation('common');
  const [isSigningOut, setIsSigningOut] = useState(false);
  /** Answers whether it worked. */
  const signOut = async (): Promise<boolean> => {
    if (isSigningOut) return false;
    setIsSigningOut(true);
    const isOut = await attempt(t('account.dialog.signOutFailed'), () =>
      host().ipc.invoke(IPC_CHANNELS.AUTH_SIGN_OUT),
    );
    setIsSigningOut(false);
    return isOut;
  };
  return { isSigningOut, signOut };
}
