import { useMemo } from 'react';
import { parseMeaningfulLastUploadedMs } from '#shared/rules/last-upload';
import type { MultihostMembershipRow, MultihostServerRow } from '#shared/types/backend-rows';
import type { ServerRecord } from '#shared/types/server-record';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../stores/useSupabaseCacheStore';
import { useLiveStatus } from './server-hooks';

/* Who hosts a shared world, and whether the user may. */

/** Guests may join a server, but not host it. */
export const isMember = ({ role }: MultihostMembershipRow): boolean => role !== 'guest';

/** The members, with the owner first. */
export function useMembers(cloudServerId: string): readonly MultihostMembershipRow[] {
  const all = useSupabaseCacheStore(({ snapshot }) => snapshot.multihost_server_users);
  return useMemo(
    () =>
      all
        .filter((row) => row.server_id === cloudServerId && isMember(row))
        .sort((one, other) => Number(other.is_owner) - Number(one.is_owner)),
    [all, cloudServerId],
  );
}

/** The backend's row that tells who hosts a shared world. */
export const useWorldRow = (cloudServerId: string | undefined): MultihostServerRow | undefined =>
  useSupabaseCacheStore(({ snapshot }) => snapshot.multihost_servers.find(({ id }) => id === cloudServerId));

/** The member who currently hosts or transfers a world. */
export const useHolderId = (cloudServerId: string): string | undefined =>
  useWorldRow(cloudServerId)?.host_user_id ?? undefined;

export interface WorldHolder {
  readonly id: string;
  readonly isCurrentUser: boolean;
  /** False for another computer of the user. */
  readonly isHere?: boolean;
  readonly action: string;
}

/** Includes users who are no longer members: the backend will take the world from them. */
export function holderOf(
  row: Pick<MultihostServerRow, 'host_user_id' | 'action'> | undefined,
  userId: string | undefined,
): WorldHolder | undefined {
  const id = row?.host_user_id;
  if (!id) return undefined;
  return { id, isCurrentUser: id === userId, action: row.action ?? '' };
}

/** Why the user cannot start a server now, as far as the window knows. The host checks again. */
export function useStartObstacle(
  server: Pick<ServerRecord, 'supabaseLocalServerId' | 'supabaseUserId'> | undefined,
) {
  const cloudServerId = server?.supabaseUserId && server.supabaseLocalServerId;
  const userId = useSupabaseCacheStore((state) => selectUser(state)?.id);
  const accountId = useSupabaseCacheStore((state) => selectAccount(state)?.id);
  const row = useWorldRow(cloudServerId || undefined);
  const members = useMembers(cloudServerId || '');
  if (!cloudServerId) return undefined;
  if (accountId !== server?.supabaseUserId) return 'dashboard:serverCard.signInToAccess';
  if (!row || !userId) return undefined;
  const holder = holderOf(row, userId);
  if (holder && !holder.isCurrentUser) return 'serverControl.inUse';
  const waits = members.some(({ user_id, is_owner }) => user_id === userId && !is_owner);
  return waits && parseMeaningfulLastUploadedMs(row.last_uploaded) === null
    ? 'serverControl.ownerMustUploadBeforeStart'
    : undefined;
}

/** Whether a server is locked, because its account is not signed in. A running one can still be stopped. */
export function useIsLocked(
  server: Pick<ServerRecord, 'id'> & Parameters<typeof useStartObstacle>[0],
): boolean {
  const isOffline = useLiveStatus(server.id, ({ status }) => status === 'offline') ?? true;
  return useStartObstacle(server) === 'dashboard:serverCard.signInToAccess' && isOffline;
}

/** Whether another member currently hosts or transfers the world of a server. */
export const useIsHostedElsewhere = (server: Parameters<typeof useStartObstacle>[0]): boolean =>
  useStartObstacle(server) === 'serverControl.inUse';

/** A server may take this long to get its first tunnel before the user is warned. */
const TUNNEL_MS = 60_000;

/**
 * Whether the user hosts another member's world without a tunnel, so that only players in the local network
 * can join.
 */
export function useHostsWithoutTunnel(server: ServerRecord, now: number): boolean {
  const { id, supabaseLocalServerId: cloudServerId, supabaseUserId, tunnels, lastStartedAt = now } = server;
  const isOnline = useLiveStatus(id, ({ status }) => status === 'online') ?? false;
  const isOfOther = useSupabaseCacheStore(({ snapshot: { servers } }) =>
    servers.some((row) => row.id === cloudServerId && row.owner !== supabaseUserId),
  );
  return (
    isOnline && Boolean(supabaseUserId) && isOfOther && !tunnels?.length && now - lastStartedAt > TUNNEL_MS
  );
}
