import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { useBusy } from '../../../hooks/useBusy';
import { attempt } from '../../../lib/attempt';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';

/** Signing out takes a moment, because the host first sets the user's status to offline. */
export function useSignOut() {
  const { t } = useTranslation('common');
  const { isBusy: isSigningOut, during } = useBusy();
  /** Resolves with true on success. */
  const signOut = async (): Promise<boolean> => {
    if (isSigningOut) return false;
    const isOut = await during(() =>
      attempt(t('account.dialog.signOutFailed'), () => host().ipc.invoke(IPC_CHANNELS.AUTH_SIGN_OUT)),
    );
    return isOut ?? false;
  };
  return { isSigningOut, signOut };
}
