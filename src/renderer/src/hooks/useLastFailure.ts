import type { Failure } from '#shared/texts/failures';
import type { ServerEnd } from '#shared/types/contract/servers/live';
import type { ServerRecord } from '#shared/types/server-record';
import { formatLastActive } from '../lib/last-active';
import { isScreenCovered } from '../lib/open-layer';
import { useHostTexts } from '../locales/useHostTexts';
import { useTranslation } from '../locales/useTranslation';
import { useUnsentPlay } from '../stores/unsent-play';
import { useServerStatusStore } from '../stores/useServerStatusStore';
import { useUIStateStore } from '../stores/useUIStateStore';
import { useLiveStatus } from './server-hooks';
import { useIsHostedElsewhere } from './world-hosts';

export interface LastFailure {
  /** A short label: "Crashed". */
  readonly state: string;
  readonly when: string;
  /** What happened and what to do; undefined if the reason is unknown. */
  readonly reason?: string;
}

/** Refusals of a start that need no message afterwards: the start button shows a temporary obstacle itself. */
const TEMPORARY_REFUSALS: ReadonlySet<string | undefined> = new Set<Failure['code']>([
  'hostedElsewhere',
  'ownerUploadsFirst',
  'cloudNeedsSignIn',
]);

/** The label for an unexpected end of a server; undefined for a normal one. */
export function unexpectedEndLabel(
  end: ServerEnd | undefined,
): 'lastEnd.crashed' | 'lastEnd.failed' | undefined {
  if (!end || end.how === 'stopped' || TEMPORARY_REFUSALS.has(end.failure?.code)) return undefined;
  return end.how === 'crashed' ? 'lastEnd.crashed' : 'lastEnd.failed';
}

/** Whether the server's open dashboard shows its unexpected end, as an alert that screen readers read out. */
export function isFailureOnScreen(serverId: string): boolean {
  const { selectedServerId, activeDashboardTab } = useUIStateStore.getState();
  if (selectedServerId !== serverId || activeDashboardTab === null || isScreenCovered()) return false;
  const live = useServerStatusStore.getState().statuses.get(serverId);
  return live?.status === 'offline' && unexpectedEndLabel(live.lastEnd) !== undefined;
}

/** Why a server is unexpectedly offline; undefined while it is running or after the user has stopped it. */
export function useLastFailure(server: ServerRecord, now: number): LastFailure | undefined {
  const { id } = server;
  const { t } = useTranslation('dashboard');
  const { failureText } = useHostTexts();
  const isOffline = useLiveStatus(id, (live) => live.status === 'offline');
  const end = useLiveStatus(id, (live) => live.lastEnd);
  // While another member hosts the world, a failed start here does not matter.
  const isHostedElsewhere = useIsHostedElsewhere(server);
  const state = unexpectedEndLabel(end);
  const askedAt = useUnsentPlay((unsent) => unsent.askedAt.get(id) ?? 0);
  if (!isOffline || isHostedElsewhere || !end || !state) return undefined;
  // Nobody was asked when a server started by itself.
  if (end.failure?.code === 'unsentPlay' && askedAt >= end.at) return undefined;
  return {
    state: t(state),
    when: formatLastActive(end.at, now, t),
    reason: end.failure && failureText(end.failure),
  };
}
