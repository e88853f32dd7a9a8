import { ExternalLink, Link } from 'lucide-react';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { openPlayitPage } from '../account/playit-pages';
import type { PlayitLimits } from './playit-limits';

export type Quota = 'tcp' | 'udp' | 'both';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  /** The exhausted quota. */
  readonly quota: Quota;
  readonly limits: PlayitLimits;
  readonly onLinkExisting?: () => void;
  readonly onLinkAccount: () => void;
}

const WITHIN_ACCOUNT = [
  ['tunnels.upgrade.itemReuseBold', 'tunnels.upgrade.itemReuseDesc'],
  ['tunnels.upgrade.itemDeleteBold', 'tunnels.upgrade.itemDeleteDesc'],
] as const;

const PLANS = {
  free: {
    single: 'tunnels.upgrade.limitSingle',
    both: 'tunnels.upgrade.limitBoth',
    solutions: [['tunnels.upgrade.itemUpgradeBold', 'tunnels.upgrade.itemUpgradeDesc'], ...WITHIN_ACCOUNT],
  },
  // There is no higher plan.
  premium: {
    single: 'tunnels.upgrade.allUsedSingle',
    both: 'tunnels.upgrade.allUsedBoth',
    solutions: [...WITHIN_ACCOUNT, ['tunnels.upgrade.itemAccountBold', 'tunnels.upgrade.itemAccountDesc']],
  },
} as const;

/** Explains why no more tunnels fit, and what the user can do. */
export function PlayitUpgradeDialog(props: Props) {
  const { open, onClose, quota, limits, onLinkExisting, onLinkAccount } = props;
  const { t } = useTranslation('dashboard');
  const { used: currentCount, max: maxLimit } = quota === 'udp' ? limits.udp : limits.tcp;
  const { single, both, solutions } = PLANS[limits.hasPremium ? 'premium' : 'free'];
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('tunnels.upgrade.title')}
      description={
        quota === 'both'
          ? t(both, {
              currentCount,
              maxLimit,
              secondaryCount: limits.udp.used,
              secondaryMax: limits.udp.max,
            })
          : t(single, {
              typeName: t(quota === 'udp' ? 'tunnels.upgrade.typeUdp' : 'tunnels.upgrade.typeJava'),
              currentCount,
              maxLimit,
            })
      }
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          {limits.hasPremium && (
            <Button
              onClick={() => {
                onClose();
                onLinkAccount();
              }}
            >
              {t('tunnels.playitAccount.linkDifferent')}
            </Button>
          )}
          {onLinkExisting && (
            <Button
              variant={limits.hasPremium ? 'main' : 'plain'}
              onClick={() => {
                onClose();
                onLinkExisting();
              }}
            >
              <Link aria-hidden />
              {t('tunnels.upgrade.linkExisting')}
            </Button>
          )}
          {!limits.hasPremium && (
            <Button
              variant="main"
              onClick={() => {
                openPlayitPage('account');
                onClose();
              }}
            >
              {t('tunnels.upgrade.getPremium')}
              <ExternalLink aria-hidden />
            </Button>
          )}
        </>
      }
    >
      <p>{t('tunnels.upgrade.description')}</p>
      <ul className="mt-2 flex list-disc flex-col gap-1 pl-5">
        {solutions.map(([summary, text]) => (
          <li key={summary}>
            <strong className="font-semibold">{t(summary)}</strong>
            <span className="text-muted">{t(text)}</span>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
