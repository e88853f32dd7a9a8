import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { ROUTES } from '../../../lib/routes';
import { useTranslation } from '../../../locales/useTranslation';
import { useServerConfigStore } from '../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';

/** Begins a new server in the wizard, if there is room for another creation. */
export function useOpenWizard(): () => void {
  const { t } = useTranslation('common');
  const navigate = useNavigate();
  // Whoever sees the button may press it: the wizard is fetched while nothing else is to do.
  useEffect(() => {
    const idle = requestIdleCallback(() => void import('./SetupWizard').catch(() => {}));
    return () => cancelIdleCallback(idle);
  }, []);
  return () => {
    if (!useServerStartupStore.getState().canStartInstallation()) {
      toast.warning(t('sidebar.installationLimitReached'), {
        description: t('sidebar.installationLimitDesc'),
      });
      return;
    }
    useServerConfigStore.getState().reset();
    navigate(ROUTES.setup);
  };
}
