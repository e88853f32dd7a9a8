/*
 * Reads the friend list from the mirror's cache, and changes friendships and friend requests in
 * the backend. A request is a notification of type "friends"; accepting it inserts a row in the
 * "friends" table and then deletes the request. Either user may be the requester, so lookups and
 * deletions cover both directions. Each change first needs a signed-in user, and deletions are
 * also applied to the cache once the backend has confirmed them.
 */
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { NotificationRow } from '#shared/types/backend-rows';
import type { FriendListPage } from '#shared/types/contract/online/social';
import { withSupabaseRetry } from '../backend';
import { getSupabaseCache, lookUpUser, updateTableCache } from '../mirror';
import { findNotification, requestNotification } from './notifications';
import { ignoreDuplicate, signedIn } from './session';

/** One page of the known friends. The window reads their presence from their profiles. */
export function getFriendsFromCache(offset = 0, limit = 20): FriendListPage {
  // Works without a request to the backend; when no user is loaded, the page is empty rather than
  // an error.
  const { user, friends, users } = getSupabaseCache();
  if (!user) return { friends: [], hasMore: false, total: 0 };
  const others = friends.map(({ requester_user, receiver_user }) =>
    requester_user === user.id ? receiver_user : requester_user,
  );
  // Two users may have a row in each direction, so ids are made unique before paging; otherwise a
  // friend could appear twice and the total would be too high. With 45 friends, offset 20 and
  // limit 20 give friends 21 to 40 and `hasMore` is true; offset 40 gives the last five and false.
  const ids = [...new Set(others)];
  const names = new Map(users.map(({ id, username }) => [id, username]));
  return {
    friends: ids.slice(offset, offset + limit).map((id) => ({
      id,
      username: names.get(id) || 'Unknown',
      status: 'offline',
      avatarUrl: '',
    })),
    hasMore: offset + limit < ids.length,
    total: ids.length,
  };
}

export async function sendFriendRequest(username: string): Promise<void> {
  const { client, user } = await signedIn();
  const other = await lookUpUser(username);
  if (!other) throw new FailureError('accountNotFound');
  if (other.id === user.id) throw new FailureError('friendIsSelf');

  // Matches both directions, and nothing else: no user is their own friend.
  const both = [user.id, other.id];
  const friendships = await withSupabaseRetry(() =>
    client
      .from('friends')
      .select('requester_user')
      .in('requester_user', both)
      .in('receiver_user', both)
      .limit(1),
  );
  if (friendships.data?.length) throw new FailureError('friendAlready');
  const requests = await withSupabaseRetry(() =>
    client
      .from('notifications')
      .select('id,sender_id')
      .eq('type', 'friends')
      .in('sender_id', both)
      .in('receiver_id', both)
      .limit(1),
  );
  const [pending] = requests.data ?? [];
  if (pending) {
    // A pending request blocks a new one in either direction, but the user's own gets a different
    // message from one that the other user has sent and that can simply be accepted.
    throw new FailureError(pending.sender_id === user.id ? 'friendAskedAlready' : 'friendHasAsked');
  }
  await requestNotification({ type: 'friends', receiver_id: other.id });
}

/**
 * Searches only the cache, so a request that the mirror does not hold cannot be answered.
 */
function findRequest(notificationId: string): NotificationRow {
  const request = findNotification(notificationId, 'friends');
  if (!request) throw new FailureError('notificationNotFound');
  return request;
}

/** Deletes the requests in both directions, because both users may have sent one. */
async function deleteRequests(request: NotificationRow): Promise<void> {
  const { client } = await signedIn();
  const both = [request.sender_id, request.receiver_id];
  await withSupabaseRetry(() =>
    client.from('notifications').delete().eq('type', 'friends').in('sender_id', both).in('receiver_id', both),
  );
  updateTableCache('notifications', 'DELETE', { old: { id: request.id } });
}

export async function acceptFriendRequest(notificationId: string): Promise<void> {
  const { client, user } = await signedIn();
  const request = findRequest(notificationId);
  const friendship = { requester_user: request.sender_id, receiver_user: user.id };
  // The duplicate must be ignored inside the retried action: `withSupabaseRetry` throws any answer
  // that carries an error, so a repeated insert would otherwise fail although the friendship
  // exists.
  await withSupabaseRetry(async () => ignoreDuplicate(await client.from('friends').insert(friendship)));
  // The friendship is already stored at this point, so a failed deletion is only logged and the
  // acceptance still succeeds.
  await deleteRequests(request).catch((error) =>
    console.warn('[friendsService] Could not delete an accepted request:', messageOf(error)),
  );
}

export async function rejectFriendRequest(notificationId: string): Promise<void> {
  // Comes first so that a signed-out user is told to sign in, not that the request is missing.
  await signedIn();
  await deleteRequests(findRequest(notificationId));
}

export async function removeFriend(friendUserId: string): Promise<void> {
  const { client, user } = await signedIn();
  const pairs = [
    { requester_user: user.id, receiver_user: friendUserId },
    { requester_user: friendUserId, receiver_user: user.id },
  ];
  // The friend may have ended the friendship already, or the answer of an earlier attempt may have been lost.
  const wasListed = getSupabaseCache().friends.some(({ requester_user, receiver_user }) =>
    [requester_user, receiver_user].includes(friendUserId),
  );
  // Each direction is a separate deletion. A deletion that matches no row is no error, so the
  // deleted rows are selected to learn whether there were any.
  const removals = pairs.map(async (pair) => {
    const { data } = await withSupabaseRetry(() =>
      client.from('friends').delete().match(pair).select('requester_user'),
    );
    return Boolean(data?.length);
  });
  const isRemoved = (await Promise.all(removals)).some(Boolean);
  // Fails only if neither the backend nor the cache, as read before the deletions, knew the
  // friendship. Removing a listed friend whose row is already gone therefore succeeds and still
  // clears the cache.
  if (!isRemoved && !wasListed) throw new FailureError('friendshipNotFound');
  updateTableCache('friends', 'DELETE', { old: pairs[0] });
}
