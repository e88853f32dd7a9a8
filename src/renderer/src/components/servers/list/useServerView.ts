/*
 * Joins the servers with their live status and hands them to `displayList` together with the
 * filters, the sort order and the pinned ids. A snapshot of the activities, kept in state while
 * the list is held, takes precedence over the live ones.
 */
import { useMemo, useState } from 'react';
import type { ServerRecord } from '#shared/types/server-record';
import { usePinnedServersStore } from '../../../stores/usePinnedServersStore';
import { useServerListUIStore } from '../../../stores/useServerListUIStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { displayList, type ServerActivity } from './display-list';

type Activities = ReadonlyMap<string, ServerActivity>;

/**
 * The filtered servers in their order. Between `hold` and `release`, no card moves when a server starts or
 * stops, because the user may be about to click something on it.
 */
export function useServerView(servers: readonly ServerRecord[]) {
  const statuses = useServerStatusStore((state) => state.statuses);
  const pinnedServerIds = usePinnedServersStore((state) => state.pinnedServerIds);
  const { searchQuery, statusFilters, versionRange, sortBy } = useServerListUIStore();
  const [held, setHeld] = useState<Activities>();

  const activities = useMemo<Activities>(
    () =>
      new Map(
        servers.map(({ id, lastActive = 0 }) => [
          id,
          { status: statuses.get(id)?.status ?? 'offline', lastActive },
        ]),
      ),
    [servers, statuses],
  );
  // Held entries overwrite the live ones by id. If `a` was offline at `hold` and is online now, it
  // is still listed as offline, while a server added since then has no held entry and appears with
  // its live status.
  const shown = useMemo(
    () =>
      displayList(servers, held ? new Map([...activities, ...held]) : activities, {
        searchQuery,
        statusFilters,
        versionRange,
        sortBy,
        pinnedServerIds,
      }),
    [servers, activities, held, searchQuery, statusFilters, versionRange, sortBy, pinnedServerIds],
  );
  // A repeated `hold` keeps the first snapshot, so the order does not jump until `release` drops
  // it.
  return { shown, hold: () => setHeld((before) => before ?? activities), release: () => setHeld(undefined) };
}
