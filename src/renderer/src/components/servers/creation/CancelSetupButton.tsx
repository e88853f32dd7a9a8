/*
 * Passes the install's server id to `cancelSetup` in the startup store. The loading look follows
 * the install's phase, not the click, so it lasts exactly as long as the phase is 'cancelling'.
 */
import { useTranslation } from '../../../locales/useTranslation';
import type { InstallState } from '../../../stores/install-state';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { Button } from '../../ui/Button';

/** Cancels a creation at any point and deletes all its files. */
export function CancelSetupButton({ install }: { readonly install: InstallState }) {
  const { t } = useTranslation('common');
  return (
    <Button
      variant="quietDanger"
      loading={install.phase === 'cancelling'}
      onClick={() => void useServerStartupStore.getState().cancelSetup(install.serverId)}
    >
      {t('common.cancel')}
    </Button>
  );
}
