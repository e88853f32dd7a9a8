import { host } from '../../../lib/host';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';

/** The user wants to know whether the backend is back. If it is, the host goes on by itself with all that it waits for. */
export function askBackendAgain(): void {
  const id = useSupabaseCacheStore.getState().snapshot.account?.id;
  const filters = [{ column: 'id', operator: 'eq', value: id }] as const;
  host()
    .supabase.fetchWithCache({ query: { table: 'users', select: ['id', 'username'], filters } })
    .catch((error) => console.error('[Window] The backend was not asked:', error));
}
