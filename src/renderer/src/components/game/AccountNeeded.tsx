/*
 * Shows a notice with a sign-in button if a given server cannot be joined without a Minecraft
 * account, and otherwise renders nothing. `accountObstacle` judges each server, and its result
 * serves as the translation key of the title.
 */
import type { CloudServerRow } from '#shared/types/backend-rows';
import { useTranslation } from '../../locales/useTranslation';
import { Button } from '../ui/Button';
import { Notice } from '../ui/Notice';
import { accountObstacle } from './launch-obstacle';
import { MicrosoftLogo } from './MicrosoftLogo';
import { openAuth, selectActiveAccount, selectIsBusy, useMinecraftAccountsStore } from './minecraft-accounts';

interface Props {
  readonly servers: readonly CloudServerRow[];
  readonly className?: string;
}

/** Tells the user that one of these servers requires a Minecraft account, with a button to add one. */
export function AccountNeeded({ servers, className }: Props) {
  const { t } = useTranslation('common');
  // Selecting a boolean avoids a new render when one active account merely replaces another.
  const hasAccount = useMinecraftAccountsStore((state) => selectActiveAccount(state) !== undefined);
  const isBusy = useMinecraftAccountsStore(selectIsBusy);
  // Only the first obstacle is shown, in the order of `servers`; an empty list has none.
  const obstacle = servers.map((server) => accountObstacle(server, hasAccount)).find(Boolean);
  if (!obstacle) return null;
  return (
    <Notice
      title={t(obstacle)}
      className={className}
      action={
        <Button loading={isBusy} onClick={() => void openAuth()}>
          <MicrosoftLogo />
          {t('mcSigninPrompt.signIn')}
        </Button>
      }
    />
  );
}
