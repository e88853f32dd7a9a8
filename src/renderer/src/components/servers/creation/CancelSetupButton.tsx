import { useTranslation } from '../../../locales/useTranslation';
import type { InstallState } from '../../../stores/install-state';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';
import { Button } from '../../ui/Button';

/** Ends a creation at any point; nothing is left of it. */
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
