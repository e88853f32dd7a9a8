import { host } from '../../../lib/host';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

/**
 * Checks whether the backend is reachable again. If it is, the host repeats all pending requests by itself.
 */
export function retryBackend(): void {
  const id = useSupabaseCacheStore.getState().snapshot.account?.id;
  const filters = [{ column: 'id', operator: 'eq', value: id }] as const;
  host()
    .supabase.fetchWithCache({ query: { table: 'users', select: ['id', 'username'], filters } })
    .catch((error) => console.error('[Window] The backend is still unreachable:', error));
}
