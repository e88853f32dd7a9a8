import { useEffect, useState } from 'react';
import { resolveMultihostSyncRelation } from '#shared/rules/last-upload';
import type { CacheSnapshot, MultihostMembershipRow, MultihostServerRow } from '#shared/types/backend-rows';
import type {
  CloudTransferProgressEvent,
  MultihostSyncState,
} from '#shared/types/contract/online/shared-worlds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useSupabaseRealtime } from '../../../hooks/useSupabaseRealtime';
import { holderOf, useIsHostedElsewhere, useMembers, useWorldRow } from '../../../hooks/world-hosts';
import { host } from '../../../lib/host';
import { selectUser, useSupabaseCacheStore } from '../../../stores/useSupabaseCacheStore';
import { useProfiles } from '../shared/cloud-row-hooks';
import type { SharedWorldState } from './shared-world-state';

type Names = Pick<CacheSnapshot, 'user' | 'users'>;

export const usernameOf = (id: string, { user, users }: Names): string =>
  (id === user?.id ? user.username : users.find((other) => other.id === id)?.username) ?? '';

/** Keeps the hosts of all shared worlds up to date while a screen shows them. */
export function useSharedWorldRows(): void {
  const isSignedIn = useSupabaseCacheStore((state) => selectUser(state) !== undefined);
  useSupabaseRealtime({
    table: 'multihost_servers',
    enabled: isSignedIn,
    options: { postSubscribeFetch: true },
  });
}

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
