import type { Failure } from '#shared/texts/failures';
import type { ServerEnd } from '#shared/types/contract/servers/live';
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

/**
 * Refusals of a start whose reason passes without a word. While it holds, the start button names it; a question to the
 * user ends with the start.
 */
const PASSING: ReadonlySet<string | undefined> = new Set<Failure['code']>([
  'hostedElsewhere',
  'ownerUploadsFirst',
  'cloudNeedsSignIn',
  'unsentPlay',
]);

/** What to call the end of a run that the user did not want; nothing after any other end. */
export function badEnd(end: ServerEnd | undefined): 'lastEnd.crashed' | 'lastEnd.failed' | undefined {
  if (!end || end.how === 'stopped' || PASSING.has(end.failure?.code)) return undefined;
  return end.how === 'crashed' ? 'lastEnd.crashed' : 'lastEnd.failed';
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
  const state = badEnd(end);
  if (!isOffline || isHosted || !end || !state) return undefined;
  return {
    state: t(state),
    when: formatLastActive(end.at, now, t),
    reason: end.failure && failureText(end.failure),
  };
}
