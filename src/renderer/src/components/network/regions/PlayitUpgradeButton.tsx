import { ExternalLink } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Button } from '../../ui/Button';
import { PlayitAccountDialog } from '../account/PlayitAccountDialog';
import { openPlayitPage } from '../account/playit-pages';

/**
 * Opens the tunnel service's page with its paid plans. A guest has to link an account first, because there the user
 * would pay for an account that this computer does not use.
 */
export function PlayitUpgradeButton() {
  const { t } = useTranslation('common');
  const isGuest = useTunnelsStore(({ meta }) => meta.accountStatus === 'guest');
  const [isLinking, setIsLinking] = useState(false);
  const upgrade = () => {
    if (!isGuest) return openPlayitPage('account');
    toast(t('playitRegion.linkFirst'), { description: t('playitRegion.linkFirstDesc') });
    setIsLinking(true);
  };
  return (
    <>
      <Button onClick={upgrade}>
        {t('playitRegion.upgrade')}
        {!isGuest && <ExternalLink aria-hidden />}
      </Button>
      <PlayitAccountDialog
        showGuestAccountInfo={false}
        setShowGuestAccountInfo={() => {}}
        showLoginPrompt={isLinking}
        setShowLoginPrompt={setIsLinking}
      />
    </>
  );
}
