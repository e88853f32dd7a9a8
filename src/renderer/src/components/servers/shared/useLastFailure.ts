import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useTranslation } from '../../../locales/useTranslation';
import { useStartObstacle } from '../../online/shared-world/useSharedWorld';
import { formatLastActive } from './last-active';

export interface LastFailure {
  /** In a word or two: "Crashed". */
  readonly state: string;
  readonly when: string;
  /** What happened, and what to do about it; absent when nobody knows. */
  readonly reason?: string;
}

/** Why a server is offline though nobody wanted that; nothing while it runs or when somebody stopped it. */
export function useLastFailure(server: ServerRecord, now: number): LastFailure | undefined {
  const { id } = server;
  const { t } = useTranslation('dashboard');
  const { failureText } = useHostTexts();
  const isOffline = useLiveStatus(id, (live) => live.status === 'offline');
  const end = useLiveStatus(id, (live) => live.lastEnd);
  const isHosted = useStartObstacle(server) === 'serverControl.inUse';
  // While somebody else plays, why a start here has failed is of no interest any more.
  if (!isOffline || isHosted || !end || end.how === 'stopped') return undefined;
  // A question for whoever starts the server. Closing it cancels the start.
  if (end.failure?.code === 'unsentPlay') return undefined;
  return {
    state: t(end.how === 'crashed' ? 'lastEnd.crashed' : 'lastEnd.failed'),
    when: formatLastActive(end.at, now, t),
    reason: end.failure && failureText(end.failure),
  };
}
