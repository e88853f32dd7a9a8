/*
 * Turns the join waiting in `useAccountQuestion` into a choice. `joinServer` or a refused `launch`
 * stores the options and opens this dialog; the guest button launches them directly, and the
 * sign-in button runs `openAuth`. A join that failed because of a signed-out account is resumed
 * after the sign-in, so `signedOut` also decides when the dialog closes.
 */
import { useStableCallback } from '../../hooks/useStableCallback';
import { useHostTexts } from '../../locales/useHostTexts';
import { useTranslation } from '../../locales/useTranslation';
import { useServerPropertiesStore } from '../../stores/useServerPropertiesStore';
import { useSupabaseCacheStore } from '../../stores/useSupabaseCacheStore';
import { Button } from '../ui/Button';
import { Dialog } from '../ui/Dialog';
import { isSignInRequiredForServer } from './account-need';
import { useAccountQuestion } from './account-question';
import { joinServer, launch, launchSuccessToastFields } from './client-launch';
import { currentOptions } from './current-options';
import { MicrosoftLogo } from './MicrosoftLogo';
import { openAuth, selectIsBusy, useMinecraftAccountsStore } from './minecraft-accounts';

const TEXTS = {
  suggested: ['mcSigninPrompt.suggestTitle', 'mcSigninPrompt.suggestDescription'],
  required: ['mcSigninPrompt.requiredTitle', 'mcSigninPrompt.requiredDescription'],
  signedOut: ['mcLoginDialog.title', 'mcLoginDialog.description'],
} as const;

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Asks a player without a Minecraft account to sign in before joining. Some servers also accept guests. */
export function MinecraftSigninPrompt({ open, onOpenChange }: Props) {
  const { t } = useTranslation('common');
  const { failureText } = useHostTexts();
  const { options, signedOut } = useAccountQuestion();
  const rows = useSupabaseCacheStore(({ snapshot }) => snapshot.servers);
  const properties = useServerPropertiesStore(({ byServer }) => byServer.get(options.serverId ?? ''));
  const isBusy = useMinecraftAccountsStore(selectIsBusy);
  const isRequired = isSignInRequiredForServer(options, { rows, properties });

  const playAsGuest = () => {
    onOpenChange(false);
    // `joinServer` would find no active account and ask again, so a guest goes straight to
    // `launch`, with the toast fields that `joinServer` would have added.
    void launch({ ...options, ...launchSuccessToastFields(options), guest: true });
  };
  /** Continues the join after the sign-in, unless the player has cancelled it. */
  const continueJoin = useStableCallback(async () => {
    // Relies on the stable callback seeing the latest `open`, not its value at the click, since
    // the dialog can be closed during the sign-in.
    if (!open) return;
    onOpenChange(false);
    // The server may have changed during the sign-in, so its options are read again. Without a
    // result the join ends here.
    const current = await currentOptions(options);
    if (current) await joinServer(current);
  });
  // After a sign-out the dialog stays open meanwhile, because `continueJoin` takes a closed dialog
  // as a cancelled join.
  const signIn = async () => {
    // After a first sign-in, the player clicks Join again.
    if (!signedOut) onOpenChange(false);
    if ((await openAuth()) && signedOut) await continueJoin();
  };

  // A required account wins over `signedOut`: a signed-out player joining a server with a
  // whitelist sees the `required` texts, and Cancel instead of the guest button.
  const [title, description] = TEXTS[isRequired ? 'required' : signedOut ? 'signedOut' : 'suggested'];
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      width="small"
      title={t(title)}
      description={t(description)}
      footer={
        <>
          {isRequired ? (
            <Button onClick={() => onOpenChange(false)}>{t('common.cancel')}</Button>
          ) : (
            <Button onClick={playAsGuest}>{t('mcSigninPrompt.continueAsGuest')}</Button>
          )}
          <Button variant="main" loading={isBusy} onClick={() => void signIn()}>
            <MicrosoftLogo />
            {t('mcSigninPrompt.signIn')}
          </Button>
        </>
      }
    >
      {signedOut?.code === 'secretStoreClosed' && <p>{failureText(signedOut)}</p>}
    </Dialog>
  );
}
