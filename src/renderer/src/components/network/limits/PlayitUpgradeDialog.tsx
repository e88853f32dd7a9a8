/*
 * Shows which tunnel quota is used up and offers ways out that depend on the account. The premium
 * flag and the account status pick one entry of PLANS, which supplies the description and the list
 * of solutions, while the same plan decides which footer buttons appear. The dialog changes no
 * tunnels itself: its buttons call the handlers from the props or open the account page.
 */
import { ExternalLink, Link } from 'lucide-react';
import { useTranslation } from '../../../locales/useTranslation';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { openPlayitPage } from '../account/playit-pages';
import type { PlayitLimits } from './playit-limits';

/**
 * 'both' means that the two quotas are exhausted together, which needs a text with two pairs of
 * numbers.
 */
export type Quota = 'tcp' | 'udp' | 'both';

interface Props {
  readonly open: boolean;
  readonly onClose: () => void;
  /** The exhausted quota. */
  readonly quota: Quota;
  readonly limits: PlayitLimits;
  /**
   * Without this handler the button for linking an existing tunnel is left out.
   */
  readonly onLinkExisting?: () => void;
  readonly onLinkAccount: () => void;
}

/**
 * Pairs of text keys, the bold summary and its explanation. `as const` keeps them as literal
 * types, so that they can serve as keys for t().
 */
const WITHIN_ACCOUNT = [
  ['tunnels.upgrade.itemReuseBold', 'tunnels.upgrade.itemReuseDesc'],
  ['tunnels.upgrade.itemDeleteBold', 'tunnels.upgrade.itemDeleteDesc'],
] as const;

/**
 * For each plan, `single` describes one exhausted quota and `both` describes two. The solutions
 * appear in the order given here, so linking or upgrading comes first, while another account comes
 * last for premium.
 */
const PLANS = {
  free: {
    single: 'tunnels.upgrade.limitSingle',
    both: 'tunnels.upgrade.limitBoth',
    solutions: [['tunnels.upgrade.itemUpgradeBold', 'tunnels.upgrade.itemUpgradeDesc'], ...WITHIN_ACCOUNT],
  },
  /** The user would pay for an account that this computer does not use. */
  guest: {
    single: 'tunnels.upgrade.limitSingle',
    both: 'tunnels.upgrade.limitBoth',
    solutions: [['tunnels.upgrade.itemLinkBold', 'tunnels.upgrade.itemLinkDesc'], ...WITHIN_ACCOUNT],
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
  // For 'both' these are the TCP numbers, and the description adds the UDP ones as secondary
  // values. With TCP at 4 of 4 and UDP at 3 of 3, the text receives 4, 4, 3 and 3.
  const { used: currentCount, max: maxLimit } = quota === 'udp' ? limits.udp : limits.tcp;
  const isGuest = useTunnelsStore(({ meta }) => meta.accountStatus === 'guest');
  // Premium is checked first, so it decides even if the account status is 'guest'.
  const plan = limits.hasPremium ? 'premium' : isGuest ? 'guest' : 'free';
  const { single, both, solutions } = PLANS[plan];
  // Shared by the premium and the guest button, which differ only in their label and look.
  const linkAccount = () => {
    onClose();
    onLinkAccount();
  };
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
          {plan === 'premium' && (
            <Button onClick={linkAccount}>{t('tunnels.playitAccount.linkDifferent')}</Button>
          )}
          {onLinkExisting && (
            <Button
              variant={plan === 'premium' ? 'main' : 'plain'}
              onClick={() => {
                // Closes this dialog before the caller's handler runs, in the same order as
                // linkAccount.
                onClose();
                onLinkExisting();
              }}
            >
              <Link aria-hidden />
              {t('tunnels.upgrade.linkExisting')}
            </Button>
          )}
          {plan === 'guest' && (
            <Button variant="main" onClick={linkAccount}>
              {t('tunnels.upgrade.linkAccount')}
            </Button>
          )}
          {plan === 'free' && (
            <Button
              variant="main"
              onClick={() => {
                // Only the free plan leads to the account page; a guest gets the button for
                // linking an account instead.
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
