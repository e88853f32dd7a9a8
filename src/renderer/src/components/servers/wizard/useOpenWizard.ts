import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { ROUTES } from '../../../lib/routes';
import { useTranslation } from '../../../locales/useTranslation';
import { requiresAgreement } from '../../../stores/useNoticeStore';
import { useServerConfigStore } from '../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';

const PREFETCH_MS = 1500;

/** Starts a new server in the wizard, unless the limit of creations is reached. */
export function useOpenWizard(): () => void {
  const { t } = useTranslation('common');
  const navigate = useNavigate();
  // Loads the wizard's code in advance, but after the window itself has loaded.
  useEffect(() => {
    const timer = setTimeout(() => void import('./SetupWizard').catch(() => {}), PREFETCH_MS);
    return () => clearTimeout(timer);
  }, []);
  const open = () => {
    if (requiresAgreement(open)) return;
    if (!useServerStartupStore.getState().canStartInstallation()) {
      toast.warning(t('sidebar.installationLimitReached'), {
        description: t('sidebar.installationLimitDesc'),
      });
      return;
    }
    useServerConfigStore.getState().reset();
    navigate(ROUTES.setup);
  };
  return open;
}
