import { useMemo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { SERVER_FACTS } from '#shared/rules/server-facts';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { useCloudServers } from '../shared/cloud-row-hooks';
import { derivePhantomServerList, type PhantomServerRecord } from './phantom-servers';
import { useSharedWorldRows } from './useSharedWorld';

/** Shared servers that could be brought to this computer, kept up to date while they are shown. */
export function usePhantomServers(): readonly PhantomServerRecord[] {
  const localServers = useServerListStore(({ servers }) => servers);
  // The rest of what the backend tells changes often, and the home screen is large.
  const rows = useSupabaseCacheStore(
    useShallow(({ snapshot: { user, servers, multihost_servers, multihost_server_users } }) => ({
      user,
      servers,
      multihost_servers,
      multihost_server_users,
    })),
  );
  const phantoms = useMemo(() => derivePhantomServerList(rows, localServers), [rows, localServers]);
  useSharedWorldRows();
  useSupabaseRealtime({
    table: 'multihost_server_users',
    enabled: rows.user !== undefined,
    options: { postSubscribeFetch: true },
  });
  useCloudServers(
    phantoms.map(({ id }) => id),
    SERVER_FACTS,
  );
  return phantoms;
}
