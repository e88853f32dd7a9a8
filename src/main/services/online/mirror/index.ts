/**
 * What the host knows of the hosted backend's rows: read once, kept up to date by live changes, and sent to the window as
 * a whole. Everything that others do with these rows hangs on `onRowChange`.
 */
import { plainAnswer } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { onReachChange } from '../backend';
import { completeRows } from './follow-ups';
import {
  resumeAllSuspendedSubscriptions,
  startRealtimeSubscription,
  stopRealtimeSubscription,
  suspendAllChannels,
} from './live-changes';
import { fetchSupabaseWithCache } from './reading';
import { setReach } from './state';

export { clearSupabaseCache, initializeSupabaseCache } from './account';
export type { RowChange, RowEvent, RowPayload } from './changes';
export { cleanRow } from './clean-rows';
export { asPattern, getUserMapping, lookUpUser } from './follow-ups';
export {
  cleanupSubscriptionsForWindow,
  resumeAllSuspendedSubscriptions,
  startRealtimeSubscription,
  stopRealtimeSubscription,
  suspendAllChannels,
} from './live-changes';
export { fetchSupabaseWithCache, isAskedAsUser, readWhole } from './reading';
export {
  announceAccount,
  broadcastSnapshot,
  getSupabaseCache,
  mergeFetchedDataIntoCache,
  onRowChange,
  setUserInCache,
  updateTableCache,
} from './state';

/** Answers what the window reads and follows, and lets live changes rest while nobody is there. */
export function registerMirrorHandlers(): void {
  completeRows();
  onReachChange(setReach);
  handle(IPC_CHANNELS.FETCH_SUPABASE_WITH_CACHE, (_event, { query }) =>
    plainAnswer(async () => ({ data: await fetchSupabaseWithCache({ query }) })),
  );
  handle(IPC_CHANNELS.SUBSCRIBE_SUPABASE_REALTIME, ({ window }, request) =>
    plainAnswer(async () => {
      await startRealtimeSubscription(request, window);
    }),
  );
  handle(IPC_CHANNELS.UNSUBSCRIBE_SUPABASE_REALTIME, ({ window }, { subscriptionId }) =>
    plainAnswer(() => {
      stopRealtimeSubscription(subscriptionId, window);
      return {};
    }),
  );
  handle('APP_IDLE_STATUS', (_event, { idle }) =>
    plainAnswer(() =>
      idle ? { suspended: suspendAllChannels() } : { resumed: resumeAllSuspendedSubscriptions() },
    ),
  );
}
