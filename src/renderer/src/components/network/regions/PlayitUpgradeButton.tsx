import { ExternalLink } from 'lucide-react';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { openPlayitPage } from '../account/playit-pages';

/** Opens the tunnel service's page with its paid plans. */
export function PlayitUpgradeButton() {
  const { t } = useTranslation('common');
  return (
    <Button onClick={() => openPlayitPage('account')}>
      {t('playitRegion.upgrade')}
      <ExternalLink aria-hidden />
    </Button>
  );
}
