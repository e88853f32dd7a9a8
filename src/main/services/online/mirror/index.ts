/**
 * What the host knows of the hosted backend's rows: read once, kept up to date by live changes, and sent to the window as
 * a whole. Everything that others do with these rows hangs on `onRowChange`.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';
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
  handlePlain(IPC_CHANNELS.FETCH_SUPABASE_WITH_CACHE, async (_event, { query }) => ({
    data: await fetchSupabaseWithCache({ query }),
  }));
  handlePlain(IPC_CHANNELS.SUBSCRIBE_SUPABASE_REALTIME, ({ window }, request) =>
    startRealtimeSubscription(request, window),
  );
  handlePlain(IPC_CHANNELS.UNSUBSCRIBE_SUPABASE_REALTIME, ({ window }, { subscriptionId }) => {
    stopRealtimeSubscription(subscriptionId, window);
    return {};
  });
  handlePlain('APP_IDLE_STATUS', (_event, { idle }) =>
    idle ? { suspended: suspendAllChannels() } : { resumed: resumeAllSuspendedSubscriptions() },
  );
}
