import { useEffect, useMemo, useState } from 'react';
import { parseMeaningfulLastUploadedMs, resolveMultihostSyncRelation } from '#shared/rules/last-upload';
import type { CacheSnapshot, MultihostMembershipRow, MultihostServerRow } from '#shared/types/backend-rows';
import type {
  CloudTransferProgressEvent,
  MultihostSyncState,
} from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { host } from '../../../lib/host';
import { selectAccount, selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { useProfiles } from '../shared/cloud-row-hooks';
import { holderOf, type SharedWorldState } from './shared-world-state';

type Names = Pick<CacheSnapshot, 'user' | 'users'>;

export const usernameOf = (id: string, { user, users }: Names): string =>
  (id === user?.id ? user.username : users.find((other) => other.id === id)?.username) ?? '';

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

const useWorldRow = (cloudServerId: string | undefined): MultihostServerRow | undefined =>
  useSupabaseCacheStore(({ snapshot }) => snapshot.multihost_servers.find(({ id }) => id === cloudServerId));

/** The member who currently hosts or transfers a world. */
export const useHolderId = (cloudServerId: string): string | undefined =>
  useWorldRow(cloudServerId)?.host_user_id ?? undefined;

/** Keeps the hosts of all shared worlds up to date while a screen shows them. */
export function useSharedWorldRows(): void {
  const isSignedIn = useSupabaseCacheStore((state) => selectUser(state) !== undefined);
  useSupabaseRealtime({
    table: 'multihost_servers',
    enabled: isSignedIn,
    options: { postSubscribeFetch: true },
  });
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

const NO_USER_IDS: readonly string[] = [];

/** The other member who currently holds the world of a server. */
export function useHostingMember(
  server: Pick<ServerRecord, 'supabaseLocalServerId' | 'supabaseUserId'>,
): { readonly id: string; readonly name: string } | undefined {
  const isInUse = useIsHostedElsewhere(server);
  const id = useWorldRow(server.supabaseLocalServerId)?.host_user_id;
  const name = useSupabaseCacheStore(({ snapshot }) => (id ? usernameOf(id, snapshot) : ''));
  useProfiles(isInUse && id ? [id] : NO_USER_IDS);
  return isInUse && id ? { id, name } : undefined;
}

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

const ENDS: ReadonlySet<CloudTransferProgressEvent['phase']> = new Set(['complete', 'failed', 'cancelled']);

/**
 * The host's comparison with the cloud, requested again whenever it may have changed. Until then, the last
 * answer stays.
 */
function useSyncState(server: ServerRecord, row: MultihostServerRow | undefined) {
  const [state, setState] = useState<MultihostSyncState>();
  const status = useLiveStatus(server.id, (live) => live.status);
  const [ended, setEnded] = useState(0);
  const { id: serverId, lastUploaded } = server;
  const inputs = [lastUploaded, row?.last_uploaded, row?.host_user_id, row?.action, status, ended].join();
  useEffect(
    () =>
      host().ipc.on(IPC_CHANNELS.CLOUD_TRANSFER_PROGRESS, ({ localServerId, phase }) => {
        if (localServerId === serverId && ENDS.has(phase)) setEnded((count) => count + 1);
      }),
    [serverId],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: asks again when one of the inputs changes.
  useEffect(() => {
    let isNewest = true;
    host()
      .ipc.invoke(IPC_CHANNELS.GET_MULTIHOST_SYNC_STATE, { serverId })
      .then(
        (answer) => isNewest && setState(answer),
        () => isNewest && setState(undefined),
      );
    return () => {
      isNewest = false;
    };
  }, [serverId, inputs]);
  return state;
}

export interface SharedWorld {
  readonly server: ServerRecord;
  readonly cloudServerId: string;
  readonly row?: MultihostServerRow;
  readonly members: readonly MultihostMembershipRow[];
  readonly isOwner: boolean;
  readonly worldState: SharedWorldState;
  /** This computer has unsent changes, and the world in the cloud is newer. */
  readonly hasUnsentPlay: boolean;
}

/** A server that the signed-in user has linked to the cloud. */
export function useSharedWorld(server: ServerRecord, cloudServerId: string): SharedWorld {
  const userId = useSupabaseCacheStore((state) => selectUser(state)?.id);
  const row = useWorldRow(cloudServerId);
  const members = useMembers(cloudServerId);
  const state = useSyncState(server, row);
  useSupabaseRealtime({
    table: 'multihost_server_users',
    filters: [{ column: 'server_id', operator: 'eq', value: cloudServerId }],
    options: { postSubscribeFetch: true },
  });
  const reportedHolder = holderOf(row, userId);
  // For this computer, the host knows the next action before the other members do.
  const isHere = reportedHolder?.isCurrentUser === true && state?.isHostedHere !== false;
  const holder = reportedHolder && {
    ...reportedHolder,
    isHere,
    action: (isHere && state?.hostAction) || reportedHolder.action,
  };
  const uploadWaits = state?.uploadWaits === true && isHere;
  const byTimes = resolveMultihostSyncRelation(server.lastUploaded, row?.last_uploaded);
  // Times alone cannot distinguish unsent local changes from a restored backup in the cloud, which must be
  // downloaded.
  const relation = state?.syncRelation ?? (byTimes === 'local_ahead' ? 'cloud_ahead' : byTimes);
  return {
    server,
    cloudServerId,
    row,
    members,
    isOwner: state?.isOwner ?? members.some(({ user_id, is_owner }) => is_owner && user_id === userId),
    worldState: {
      relation,
      waitsForOwner: state?.waitingForCreatorUpload ?? false,
      // Nothing runs here then, so the user may upload.
      holder: uploadWaits ? undefined : holder,
      uploadWaits,
      missing: state?.missing,
      isRestored: relation === 'cloud_ahead' && byTimes === 'local_ahead',
    },
    hasUnsentPlay: relation === 'cloud_ahead' && state?.canDownload === false,
  };
}
