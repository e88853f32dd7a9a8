import { useEffect } from 'react';
import type { BackendFilter, RealtimeRequest } from '#shared/types/contract/online/data';
import { host } from '../lib/host';

interface Wanted extends Omit<RealtimeRequest, 'subscriptionId'> {
  /** False ends the subscription. */
  readonly enabled?: boolean;
}

const subscriptionIdOf = (table: string, filters: readonly BackendFilter[] = []): string =>
  `sub_${table}_${filters.map(({ column, value }) => `${column}=${value}`).join(',') || 'all'}`;

/**
 * Subscribes to rows of the backend while a screen shows them; they arrive in `useSupabaseCacheStore`.
 * Screens with the same filter share one subscription. Its id does not contain the operator, so all of them must
 * use the same one.
 */
export function useSupabaseRealtime({ enabled = true, ...subscription }: Wanted): void {
  const request = JSON.stringify({
    subscriptionId: subscriptionIdOf(subscription.table, subscription.filters),
    ...subscription,
  } satisfies RealtimeRequest);
  useEffect(() => {
    if (!enabled) return;
    const { subscribeRealtime, unsubscribeRealtime } = host().supabase;
    const begun = JSON.parse(request) as RealtimeRequest;
    const { subscriptionId } = begun;
    subscribeRealtime(begun).then(
      (answer) =>
        answer.success ||
        console.error(`[useSupabaseRealtime] Failed to subscribe ${subscriptionId}:`, answer.error),
      (error) =>
        console.error(`[useSupabaseRealtime] Error setting up subscription ${subscriptionId}:`, error),
    );
    return () => {
      unsubscribeRealtime({ subscriptionId }).catch((error) =>
        console.error(`[useSupabaseRealtime] Error unsubscribing ${subscriptionId}:`, error),
      );
    };
  }, [enabled, request]);
}
