import { ExternalLink } from 'lucide-react';
import { useEffect } from 'react';
import { openDialog } from '../../../lib/dialog-events';
import { openProductPage, siteName } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { isSevere } from './service-status';
import { stateName } from './state-name';
import { selectIsCutOff, useNetworkStatusStore } from './useNetworkStatusStore';
import { useServiceStatusStore } from './useServiceStatusStore';

const POLL_MS = 5 * 60_000;

/** Says that a service is down which the application leans on. While it is there, it asks how they are doing. */
export function ServiceStatusBanner() {
  const { t } = useTranslation('common');
  const { isQuorlDown, playitStatus, quorlStatus, quorlStatusName, activeIncidents, bannerDismissed } =
    useServiceStatusStore();
  const { fetchStatus, dismissBanner } = useServiceStatusStore.getState();
  const isCutOff = useNetworkStatusStore(selectIsCutOff);
  useEffect(() => {
    if (isCutOff) return;
    void fetchStatus();
    const timer = setInterval(() => void fetchStatus(), POLL_MS);
    return () => clearInterval(timer);
  }, [fetchStatus, isCutOff]);

  if (bannerDismissed || !(isQuorlDown || playitStatus?.isDown)) return null;
  const productTitle = t('serviceBanner.quorlOffline', {
    // One part may be down while the whole still counts as well.
    status: (quorlStatus !== 'operational' && stateName(quorlStatusName)) || t('serviceBanner.offline'),
  });
  const title =
    activeIncidents.find(isSevere)?.title ?? (isQuorlDown ? productTitle : t('serviceBanner.playitOutage'));
  const site = isQuorlDown ? 'status' : 'tunnelStatus';
  return (
    <Notice
      form="strip"
      tone="error"
      title={
        <>
          <Badge tone="danger" className="max-[48rem]:hidden">
            {t('serviceBanner.outage')}
          </Badge>
          <span title={title} className="truncate">
            {title}
          </span>
        </>
      }
      onDismiss={dismissBanner}
      action={
        <div className="flex items-center gap-1">
          <Button size="small" onClick={() => openDialog('help')}>
            {t('serviceBanner.viewDetails')}
          </Button>
          {siteName(site) && (
            <Button
              variant="quiet"
              size="small"
              title={t('serviceBanner.openStatusPage')}
              onClick={() => openProductPage(site)}
              className="max-[64rem]:hidden"
            >
              {siteName(site)}
              <ExternalLink aria-hidden />
            </Button>
          )}
        </div>
      }
    />
  );
}
