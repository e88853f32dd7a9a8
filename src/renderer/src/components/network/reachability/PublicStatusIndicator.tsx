import { CircleQuestionMark, Wifi, WifiOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { cx } from '../../../lib/cx';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Spinner } from '../../ui/Spinner';
import { Tooltip } from '../../ui/Tooltip';
import { useTunnelStatus } from '../links/tunnel-use';
import { type PublicStatus, publicStatusOf } from './public-status';

/** The host may be unable to find out. */
const PATIENCE_MS = 12_000;
/** A check that ends at once is seen all the same. */
const SEEN_MS = 400;

const LOOKS = {
  online: { icon: <Wifi aria-hidden />, text: 'publicStatus.public', colour: 'text-online' },
  offline: { icon: <WifiOff aria-hidden />, text: 'publicStatus.notReachable', colour: 'text-danger' },
  unknown: { icon: <CircleQuestionMark aria-hidden />, text: 'publicStatus.notKnown', colour: 'text-muted' },
  checking: { icon: <Spinner />, text: 'publicStatus.checking', colour: 'text-starting' },
} as const satisfies Record<PublicStatus, object>;

interface Props {
  readonly serverId: string;
  /** The one that Java players come through. */
  readonly tunnelId: string;
}

/** Whether players on the internet can come into a running server. A press looks at once. */
export function PublicStatusIndicator({ serverId, tunnelId }: Props) {
  const { t } = useTranslation('dashboard');
  const isReachable = useLiveStatus(serverId, ({ reachability }) => reachability?.java);
  const { isInUse } = useTunnelStatus(tunnelId, serverId);
  const [isLate, setIsLate] = useState(false);
  const [checks, setChecks] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another server or tunnel gets the same patience.
  useEffect(() => {
    setIsLate(false);
    const timer = setTimeout(() => setIsLate(true), PATIENCE_MS);
    return () => clearTimeout(timer);
  }, [serverId, tunnelId]);

  const check = async () => {
    setChecks((count) => count + 1);
    // What it finds out comes with the server's status.
    await host()
      .publicStatus.checkJava(serverId)
      .catch(() => {});
    setTimeout(() => setChecks((count) => count - 1), SEEN_MS);
  };
  const status = publicStatusOf({ isChecking: checks > 0, isInUse, isReachable, isLate });
  const { icon, text, colour } = LOOKS[status];
  const hint = !isInUse
    ? 'publicStatus.tunnelNotInUse'
    : status === 'checking'
      ? 'publicStatus.checkingJava'
      : 'publicStatus.clickToCheckJava';
  return (
    <Tooltip text={t(hint)} side="bottom">
      <button
        type="button"
        onClick={() => void check()}
        className={cx(
          'flex h-6 shrink-0 items-center gap-1.5 rounded-md px-1 text-xs font-medium transition-colors hover:bg-raised [&>svg]:size-3.5',
          colour,
        )}
      >
        {icon}
        <span className="max-[64rem]:sr-only">{t(text)}</span>
      </button>
    </Tooltip>
  );
}
