/**
 * The host's copy of the hosted backend's rows: loaded once, kept up to date by live changes, and sent to
 * the window as a whole. Other services react to changes through `onRowChange`.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';
import { onReachChange } from '../backend';
import {
  resumeAllSuspendedSubscriptions,
  startRealtimeSubscription,
  stopRealtimeSubscription,
  suspendAllChannels,
} from './live-changes';
import { loadReferencedRows } from './lookups';
import { fetchSupabaseWithCache } from './reading';
import { setBackendReachable } from './state';

export { clearSupabaseCache, initializeSupabaseCache } from './account';
export type { RowChange } from './changes';
export { cleanRow } from './clean-rows';
export {
  cleanupSubscriptionsForWindow,
  resumeAllSuspendedSubscriptions,
  startRealtimeSubscription,
  stopRealtimeSubscription,
  suspendAllChannels,
} from './live-changes';
export { lookUpUser } from './lookups';
export { fetchSupabaseWithCache, isMirrorUserSignedIn, readAllRows } from './reading';
export {
  announceAccount,
  broadcastSnapshot,
  getSupabaseCache,
  mergeFetchedDataIntoCache,
  onRowChange,
  setUserInCache,
  updateTableCache,
} from './state';

/** Registers the handlers for reading and following rows, and pauses live changes while the user is away. */
export function registerMirrorHandlers(): void {
  loadReferencedRows();
  onReachChange(setBackendReachable);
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
