import type { SupabaseClient } from '@supabase/supabase-js';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { MultihostMembershipRow } from '#shared/types/backend-rows';
import { askWebApi, requireBackendClient, withSupabaseRetry } from '../backend';
import { getSupabaseCache, updateTableCache } from '../mirror';
import { ownId } from './profile';

const TABLE = 'multihost_server_users';

/** The backend returns only friendships of the signed-in user. */
async function isFriend(client: SupabaseClient, id: string): Promise<boolean> {
  const { data } = await withSupabaseRetry(() =>
    client.from('friends').select('id').or(`requester_user.eq.${id},receiver_user.eq.${id}`),
  );
  return Boolean(data?.length);
}

/** The sender of a friend request between the signed-in user and another one. */
async function findFriendRequest(client: SupabaseClient, id: string): Promise<string | undefined> {
  const { data } = await withSupabaseRetry(() =>
    client
      .from('notifications')
      .select('sender_id')
      .eq('type', 'friends')
      .or(`sender_id.eq.${id},receiver_id.eq.${id}`)
      .limit(1),
  );
  return data?.[0]?.sender_id;
}

/** The id of a user who can be added to a server. The name is case-sensitive. */
export async function findUser(username: string, serverId: string | undefined): Promise<string> {
  const client = await requireBackendClient();
  const { data } = await withSupabaseRetry(() =>
    client
      .from('users')
      .select('id')
      .eq('username', username)
      .is('deleted_at', null)
      .maybeSingle<{ readonly id: string }>(),
  );
  if (!data) throw new FailureError('userNotFound', { username });
  const access = getSupabaseCache().multihost_server_users.find(
    ({ server_id, user_id }) => server_id === serverId && user_id === data.id,
  );
  // A guest, invited only to play, can become a member.
  if (access && access.role !== 'guest') throw new FailureError('userIsMember', { username });
  if (!access && !(await isFriend(client, data.id))) {
    const asker = await findFriendRequest(client, data.id);
    if (!asker) throw new FailureError('memberNotAsked');
    throw asker === data.id
      ? new FailureError('friendHasAsked')
      : new FailureError('memberHasNotAnswered', { username });
  }
  return data.id;
}

export async function addMembers(
  server_id: string,
  userIds: readonly string[] | undefined,
): Promise<readonly MultihostMembershipRow[]> {
  if (!userIds?.length) throw new FailureError('usersMissing');
  const client = await requireBackendClient();
  const rows = userIds.map((user_id) => ({ server_id, user_id }));
  // An earlier attempt may have added them although its answer was lost.
  await withSupabaseRetry(() => client.from(TABLE).upsert(rows, { ignoreDuplicates: true })).catch(
    (error) => {
      // The backend refuses users who are neither friends nor guests.
      throw codeOf(error) === '42501'
        ? new FailureError('memberNotAsked', undefined, { cause: error })
        : error;
    },
  );
  const { data } = await withSupabaseRetry(() =>
    client
      .from(TABLE)
      .select()
      .eq('server_id', server_id)
      .in('user_id', [...userIds])
      .overrideTypes<MultihostMembershipRow[], { merge: false }>(),
  );
  return data ?? [];
}

/**
 * Ends a membership. Succeeds if it is gone already, because the answer of an earlier attempt may have been
 * lost. Without the right to remove the member the backend deletes nothing and reports no error, so this is
 * checked.
 */
export async function removeMember(server_id: string, user_id: string): Promise<void> {
  const client = await requireBackendClient();
  const { data: deleted } = await withSupabaseRetry(() =>
    client.from(TABLE).delete().match({ server_id, user_id }).select('user_id'),
  );
  if (deleted?.length) return;
  const isFound = async (table: string, row: Readonly<Record<string, string>>) => {
    const { data } = await withSupabaseRetry(() => client.from(table).select().match(row).limit(1));
    return Boolean(data?.length);
  };
  const own = await ownId();
  const mayRemove = user_id === own || (await isFound('servers', { id: server_id, owner: own }));
  if (!mayRemove || (await isFound(TABLE, { server_id, user_id })))
    throw new FailureError('memberNotRemoved');
}

/** Ends the user's membership. If the user owns the server, `endSharing` ends the shared world for all members. */
export async function leaveServer(
  server_id: string,
  endSharing: (serverId: string) => Promise<void>,
): Promise<void> {
  const user_id = await ownId();
  const { multihost_server_users: all, servers } = getSupabaseCache();
  const members = all.filter((member) => member.server_id === server_id);
  const isOwner =
    members.some((member) => member.is_owner && member.user_id === user_id) ||
    servers.some(({ id, owner }) => id === server_id && owner === user_id);
  if (isOwner) await endSharing(server_id);
  else await removeMember(server_id, user_id);
  updateTableCache(TABLE, 'DELETE', { old: { server_id, user_id } });
}

/** Deletes the row through which others see a server of the user. */
export async function deleteServerRow(server_id: string): Promise<void> {
  await askWebApi('/api/servers', { method: 'DELETE', query: { server_id }, what: 'CLOUD_DELETE_SERVER' });
}
