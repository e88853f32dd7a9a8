/*
 * Polls the service status while mounted and shows an error strip when the product's services or
 * the tunnel service are down. The effect only starts fetches, and their results arrive through
 * the status store, which renders the strip again. The network store pauses the polling while the
 * computer is cut off. If both services are down, the product's outage determines the title and
 * the status page that is linked.
 */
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

/**
 * Reports the failure of a service that the application needs. While mounted, it keeps checking the service.
 */
export function ServiceStatusBanner() {
  const { t } = useTranslation('common');
  const { isQuorlDown, playitStatus, quorlStatus, quorlStatusName, activeIncidents, bannerDismissed } =
    useServiceStatusStore();
  const { fetchStatus, dismissBanner } = useServiceStatusStore.getState();
  const isCutOff = useNetworkStatusStore(selectIsCutOff);
  // Without a connection no timer is started. When isCutOff turns false the effect runs again and
  // fetches at once, because setInterval alone would wait five minutes for its first call.
  useEffect(() => {
    if (isCutOff) return;
    void fetchStatus();
    const timer = setInterval(() => void fetchStatus(), POLL_MS);
    return () => clearInterval(timer);
  }, [fetchStatus, isCutOff]);

  // This return must stay below the hooks, which have to run on each render. It hides the strip
  // but not the polling, which goes on after a dismissal.
  if (bannerDismissed || !(isQuorlDown || playitStatus?.isDown)) return null;
  // An empty status name also falls back to the general word for offline.
  const productTitle = t('serviceBanner.quorlOffline', {
    // One component of the service can be down while its overall status is still good.
    status: (quorlStatus !== 'operational' && stateName(quorlStatusName)) || t('serviceBanner.offline'),
  });
  // A severe incident gives the most specific title, so it comes first. Minor incidents are passed
  // over: with only those listed, the title names the service instead.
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
