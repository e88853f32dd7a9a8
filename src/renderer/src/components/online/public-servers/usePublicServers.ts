import { useEffect, useRef, useState } from 'react';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { PublicServer, PublicServersQuery } from '#shared/types/contract/online/social';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { host } from '../../../lib/host';
import { selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { useFriends, useListState } from '../friends/friend-entries';

const PAGE_SIZE = 20;

export type PublicServersFilter = NonNullable<PublicServersQuery['filters']>[number];

interface Found {
  readonly servers: readonly PublicServer[];
  readonly isLoading: boolean;
  /** There may be another page. */
  readonly hasMore: boolean;
  /** Why the list could not be loaded to its end. */
  readonly problem?: unknown;
}

interface Wanted {
  readonly search: string;
  readonly filters: readonly PublicServersFilter[];
  readonly pinnedIds: readonly string[];
}

/** The public servers, page by page. The list starts again when the search or the filters change. */
export function usePublicServers({ search, filters, pinnedIds }: Wanted) {
  const [results, setResults] = useState<Found>({ servers: [], isLoading: true, hasMore: true });
  const friends = useFriends();
  /** The number of the latest request. Answers to earlier ones are ignored. */
  const latestRequest = useRef(0);

  const load = useStableCallback(async (before: readonly PublicServer[]) => {
    const request = ++latestRequest.current;
    const update = (news: Partial<Found>) => {
      if (latestRequest.current === request)
        setResults({ servers: before, isLoading: false, hasMore: false, ...news });
    };
    update({ isLoading: true, hasMore: true });
    try {
      const answer = await host().ipc.invoke('FETCH_PUBLIC_SERVERS', {
        limit: PAGE_SIZE,
        search,
        filters,
        excludeIds: before.map(({ id }) => id),
        pinnedIds,
        friendIds: friends.map(({ id }) => id),
        currentUserId: useSupabaseCacheStore.getState().snapshot.user?.id,
      });
      if (!answer.success) throw answer;
      const shownIds = new Set(before.map(({ id }) => id));
      const added = answer.data.filter(({ id }) => !shownIds.has(id));
      update({
        servers: [...before, ...added],
        hasMore: added.length > 0 && answer.data.length >= PAGE_SIZE,
      });
    } catch (problem) {
      update({ problem });
    }
  });

  const friendsState = useListState('friends');
  const hasProfile = useSupabaseCacheStore((state) => selectUser(state) !== undefined);
  /** Changes when the lists that the filters need have arrived. */
  const loadedParts = [
    filters.includes('friends') && friendsState === 'loaded',
    filters.includes('favorited') && hasProfile,
  ].join();

  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads when the search or the filters change.
  useEffect(() => {
    void load([]);
    return () => {
      latestRequest.current++;
    };
  }, [search, filters, loadedParts, load]);

  /** Replaces a server that was read again, or removes it if it is gone. */
  const update = useStableCallback((id: string, current: CloudServerRow | undefined) =>
    setResults(({ servers, ...rest }) => ({
      ...rest,
      servers: servers.flatMap((server) => {
        if (server.id !== id) return server;
        // Without its mods, the row is read again before the next join.
        return current ? { ...server, ...current, required_mods: undefined } : [];
      }),
    })),
  );

  return {
    ...results,
    update,
    refresh: () => void load([]),
    loadMore: useStableCallback(() => void load(results.servers)),
  };
}
