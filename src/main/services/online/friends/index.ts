/* Friendships, and the requests that users send to each other. */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import {
  acceptFriendRequest,
  getFriendsFromCache,
  rejectFriendRequest,
  removeFriend,
  sendFriendRequest,
} from './friends';

export {
  deleteAnsweredNotification,
  deleteNotification,
  findNotification,
  isAwaitingAnswer,
  requestNotification,
} from './notifications';
export { ignoreDuplicate, signedIn } from './session';

/**
 * Each handler returns the promise of its action, so a failure such as `friendAlready` reaches the
 * channel's wrapper instead of being lost.
 */
export function registerFriendsHandlers(): void {
  // Both channels give the same cached page; neither one forces a fresh read from the backend.
  for (const channel of [IPC_CHANNELS.FRIENDS_GET_LIST, IPC_CHANNELS.FRIENDS_GET_CACHED] as const) {
    // The window may leave out the argument or either field: an undefined `offset` or `limit`
    // falls back to the defaults of `getFriendsFromCache`, 0 and 20.
    handlePlain(channel, (_event, { offset, limit } = {}) => getFriendsFromCache(offset, limit));
  }
  handlePlain(IPC_CHANNELS.FRIEND_REQUEST_SEND, (_event, { username }) => sendFriendRequest(username));
  handlePlain(IPC_CHANNELS.FRIEND_REQUEST_ACCEPT, (_event, { notificationId }) =>
    acceptFriendRequest(notificationId),
  );
  handlePlain(IPC_CHANNELS.FRIEND_REQUEST_REJECT, (_event, { notificationId }) =>
    rejectFriendRequest(notificationId),
  );
  handlePlain(IPC_CHANNELS.FRIEND_REMOVE, (_event, { friendUserId }) => removeFriend(friendUserId));
  // Nothing to do: the mirror already follows friends' presence, and joining a server uses other channels.
  const { FRIENDS_PRESENCE_SUBSCRIBE, FRIENDS_PRESENCE_UNSUBSCRIBE, FRIEND_JOIN_SERVER } = IPC_CHANNELS;
  for (const channel of [
    FRIENDS_PRESENCE_SUBSCRIBE,
    FRIENDS_PRESENCE_UNSUBSCRIBE,
    FRIEND_JOIN_SERVER,
  ] as const) {
    // A fixed answer that reads and changes nothing, so its success does not tell whether a user
    // is signed in.
    handle(channel, () => ({ success: true }));
  }
}
