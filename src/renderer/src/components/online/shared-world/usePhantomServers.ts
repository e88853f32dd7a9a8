import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { SERVER_LIST_COLUMNS } from '#shared/rules/server-facts';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { selectIsListKnown, useServerListStore } from '../../../stores/useServerListStore';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { useCloudServers } from '../shared/cloud-row-hooks';
import { derivePhantomServerList, type PhantomServerRecord } from './phantom-servers';
import { useSharedWorldRows } from './useSharedWorld';

/** The shared servers that are not on this computer, updated while a screen shows them. */
export function usePhantomServers(): readonly PhantomServerRecord[] {
  const localServers = useServerListStore(({ servers }) => servers);
  const isListKnown = useServerListStore(selectIsListKnown);
  // Selects only the needed rows: others change often, and the home screen is expensive to render.
  const rows = useSupabaseCacheStore(
    useShallow(({ snapshot: { user, servers, multihost_servers, multihost_server_users } }) => ({
      user,
      servers,
      multihost_servers,
      multihost_server_users,
    })),
  );
  const phantoms = useMemo(
    () => (isListKnown ? derivePhantomServerList(rows, localServers) : []),
    [isListKnown, rows, localServers],
  );
  useSharedWorldRows();
  useSupabaseRealtime({
    table: 'multihost_server_users',
    enabled: rows.user !== undefined,
    options: { postSubscribeFetch: true },
  });
  useCloudServers(
    phantoms.map(({ id }) => id),
    SERVER_LIST_COLUMNS,
  );
  return phantoms;
}
