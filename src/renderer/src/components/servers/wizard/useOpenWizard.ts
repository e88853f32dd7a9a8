import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { toast } from 'sonner';
import { ROUTES } from '../../../lib/routes';
import { useTranslation } from '../../../locales/useTranslation';
import { waitsForAgreement } from '../../../stores/useNoticeStore';
import { useServerConfigStore } from '../../../stores/useServerConfigStore';
import { useServerStartupStore } from '../../../stores/useServerStartupStore';

const PREFETCH_MS = 1500;

/** Begins a new server in the wizard, if there is room for another creation. */
export function useOpenWizard(): () => void {
  const { t } = useTranslation('common');
  const navigate = useNavigate();
  // Whoever sees the button may press it: the wizard is fetched soon, but not while the window itself comes up.
  useEffect(() => {
    const timer = setTimeout(() => void import('./SetupWizard').catch(() => {}), PREFETCH_MS);
    return () => clearTimeout(timer);
  }, []);
  const open = () => {
    if (waitsForAgreement(open)) return;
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
