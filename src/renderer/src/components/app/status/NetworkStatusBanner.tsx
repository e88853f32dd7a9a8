/*
 * Shows a strip while the network store reports trouble, and nothing otherwise. The outer
 * component selects the diagnosis and rules out "online", and the inner one draws it with the
 * icon, tone and title that belong to its state. Retrying goes through the store, whose new
 * diagnosis then decides whether the strip remains. The blocked states offer further help: a
 * report to copy and, for a DNS block, a guide.
 */
import { Check, Copy, RefreshCw, ShieldAlert, TriangleAlert, WifiOff } from 'lucide-react';
import { toast } from 'sonner';
import type { NetworkDiagnosis } from '#shared/types/contract/network/reachability';
import { cx } from '../../../lib/cx';
import { failureText } from '../../../lib/failure-text';
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { PlayitPingButton } from '../../network/latency/PlayitPingButton';
import { Button } from '../../ui/Button';
import { Notice } from '../../ui/Notice';
import { useCopy } from '../../ui/useCopy';
import { networkReport } from './network-report';
import { selectNetworkTrouble, useNetworkStatusStore } from './useNetworkStatusStore';

/**
 * The keys double as the type of the "state" prop, so each state that remains once "online" is
 * excluded needs an entry here for the banner to compile.
 */
const LOOKS = {
  offline: { icon: WifiOff, tone: 'error', title: 'networkStatus.offline.title' },
  poor_connection: { icon: TriangleAlert, tone: 'warning', title: 'networkStatus.poorConnection.title' },
  dns_sinkholed: { icon: ShieldAlert, tone: 'error', title: 'networkStatus.dnsSinkholed.title' },
  security_blocked: { icon: ShieldAlert, tone: 'error', title: 'networkStatus.securityBlocked.title' },
} as const;

/** Explains why this computer has no internet access, and what the user can do. */
export function NetworkStatusBanner() {
  const diagnosis = useNetworkStatusStore(selectNetworkTrouble);
  // The state is passed separately because the check narrows its type, which lets Trouble index
  // LOOKS without a fallback.
  return diagnosis && diagnosis.state !== 'online' ? (
    <Trouble diagnosis={diagnosis} state={diagnosis.state} />
  ) : null;
}

interface Props {
  readonly diagnosis: NetworkDiagnosis;
  readonly state: keyof typeof LOOKS;
}

function Trouble({ diagnosis, state }: Props) {
  const { t } = useTranslation('common');
  const { copied, copy } = useCopy();
  const isChecking = useNetworkStatusStore((store) => store.isChecking);
  // The actions are read without a subscription, as they are only called and not displayed.
  const { runCheck, dismissBanner } = useNetworkStatusStore.getState();
  const { icon: Icon, tone, title } = LOOKS[state];
  // This replaces the title alone; the icon and tone still follow the state.
  const isUnstable = diagnosis.failure?.code === 'connectionOdd';
  // Both states get the button that copies the report, but only "dns_sinkholed" gets the one for
  // the DNS guide.
  const isBlocked = state === 'dns_sinkholed' || state === 'security_blocked';

  const retry = async () => {
    // The toast confirms success, since the banner itself disappears once the store no longer
    // reports trouble. The check may return no diagnosis, in which case nothing is announced.
    if ((await runCheck())?.state === 'online') toast.success(t('networkStatus.restored'));
  };

  return (
    <Notice
      form="strip"
      tone={tone}
      icon={<Icon />}
      title={
        <span className="truncate">{t(isUnstable ? 'networkStatus.unstableConnection.title' : title)}</span>
      }
      onDismiss={dismissBanner}
      action={
        <div className="flex items-center gap-1">
          {state === 'dns_sinkholed' && (
            <Button
              size="small"
              title={t('networkStatus.openDnsGuide')}
              onClick={() => openProductPage('support', '/troubleshooting/updating-dns/')}
            >
              {t('networkStatus.updateDns')}
            </Button>
          )}
          <span className="max-[60rem]:hidden">
            <PlayitPingButton />
          </span>
          {isBlocked && (
            <Button
              variant="quiet"
              size="small"
              title={t('networkStatus.copyTitle')}
              onClick={() => copy(networkReport(diagnosis))}
            >
              {copied === undefined ? <Copy aria-hidden /> : <Check aria-hidden />}
              {t('networkStatus.copyInfo')}
            </Button>
          )}
          <Button variant="quiet" size="small" disabled={isChecking} onClick={() => void retry()}>
            <RefreshCw aria-hidden className={cx(isChecking && 'animate-spin')} />
            {t(isChecking ? 'networkStatus.checking' : 'networkStatus.retry')}
          </Button>
        </div>
      }
    >
      {diagnosis.failure ? failureText(diagnosis) : diagnosis.message}
    </Notice>
  );
}
