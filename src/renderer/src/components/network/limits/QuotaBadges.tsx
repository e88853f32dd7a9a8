/*
 * Shows how many tunnels each quota holds and its limit, as one badge per quota. A badge at its
 * limit changes its tone, and becomes a button if the caller can explain the limit.
 */
import { cx } from '../../../lib/cx';
import { useTranslation } from '../../../locales/useTranslation';
import { Badge } from '../../ui/Badge';
import type { PlayitLimits } from './playit-limits';

/**
 * The first value is also the key into PlayitLimits, and the order is that of the badges.
 */
const QUOTAS = [
  ['tcp', 'tunnels.quotaJava'],
  ['udp', 'tunnels.quotaUdp'],
] as const;

interface Props {
  readonly limits: PlayitLimits;
  /** Opens an explanation of an exhausted quota. */
  readonly onAsk?: (quota: 'tcp' | 'udp') => void;
  readonly className?: string;
}

/** The number of tunnels in each quota, and the limit. */
export function QuotaBadges({ limits, onAsk, className }: Props) {
  const { t } = useTranslation('dashboard');
  return (
    <span className={cx('flex gap-1', className)}>
      {QUOTAS.map(([protocol, text]) => {
        const { used, max, atLimit } = limits[protocol];
        const badge = (
          <Badge key={protocol} tone={atLimit ? 'starting' : 'plain'} className="tabular-nums">
            {t(text, { used, max })}
          </Badge>
        );
        // The key is on the badge and on the button, because either can be the outermost element
        // of the list item.
        if (!atLimit || !onAsk) return badge;
        return (
          <button key={protocol} type="button" className="rounded-md" onClick={() => onAsk(protocol)}>
            {badge}
          </button>
        );
      })}
    </span>
  );
}
