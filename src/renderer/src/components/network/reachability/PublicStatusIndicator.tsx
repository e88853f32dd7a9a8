/*
 * Combines the live reachability of a server, the use of its tunnel and two local timers into one
 * status, which is shown as a button with an icon, a text and a hint. A click asks the host for a
 * new check, but the answer is not read from that call: it comes back through the live status. The
 * local state covers just the waiting, that is, the running checks and whether the first result is
 * overdue.
 */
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

/** After this time without a result, the status counts as unknown. */
const TIMEOUT_MS = 12_000;
/** The minimum time that a running check is shown. */
const MIN_VISIBLE_MS = 400;

/**
 * Must have an entry for each status; a missing one is a type error.
 */
const LOOKS = {
  online: { icon: <Wifi aria-hidden />, text: 'publicStatus.public', colour: 'text-online' },
  offline: { icon: <WifiOff aria-hidden />, text: 'publicStatus.notReachable', colour: 'text-danger' },
  unknown: { icon: <CircleQuestionMark aria-hidden />, text: 'publicStatus.notKnown', colour: 'text-muted' },
  checking: { icon: <Spinner />, text: 'publicStatus.checking', colour: 'text-starting' },
} as const satisfies Record<PublicStatus, object>;

interface Props {
  readonly serverId: string;
  /** The tunnel for Java players. */
  readonly tunnelId: string;
}

/** Whether players on the internet can join a running server. A click checks again. */
export function PublicStatusIndicator({ serverId, tunnelId }: Props) {
  const { t } = useTranslation('dashboard');
  const isReachable = useLiveStatus(serverId, ({ reachability }) => reachability?.java);
  const { isInUse } = useTunnelStatus(tunnelId, serverId);
  // Matters only while there is no result: it turns "checking" into "unknown".
  const [isLate, setIsLate] = useState(false);
  // A count and not a flag, because clicks can overlap: after two clicks it is 2, and when the
  // first check ends it is 1, so the status stays "checking" until the second ends too.
  const [checks, setChecks] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: restarts for another server or tunnel.
  useEffect(() => {
    // Another server or tunnel gets the full waiting time again.
    setIsLate(false);
    const timer = setTimeout(() => setIsLate(true), TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [serverId, tunnelId]);

  const check = async () => {
    setChecks((count) => count + 1);
    // The result arrives with the server's status.
    await host()
      .publicStatus.checkJava(serverId)
      .catch(() => {});
    // The delay starts when the call has ended, even with an error, so that a very fast answer
    // does not make the display flicker.
    setTimeout(() => setChecks((count) => count - 1), MIN_VISIBLE_MS);
  };
  const status = publicStatusOf({ isChecking: checks > 0, isInUse, isReachable, isLate });
  const { icon, text, colour } = LOOKS[status];
  // A tunnel that is not in use takes precedence, so this hint stays even while a check runs.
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
