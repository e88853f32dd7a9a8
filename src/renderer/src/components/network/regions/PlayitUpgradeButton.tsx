import { ExternalLink } from 'lucide-react';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { openPlayitPage } from '../account/playit-pages';

/** The way to another plan, at the tunnel service. */
export function PlayitUpgradeButton() {
  const { t } = useTranslation('common');
  return (
    <Button onClick={() => openPlayitPage('account')}>
      {t('playitRegion.upgrade')}
      <ExternalLink aria-hidden />
    </Button>
  );
}
