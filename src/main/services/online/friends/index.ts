/* Friendships between accounts, and the questions that users ask one another. */
import { plainAnswer } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import {
  acceptFriendRequest,
  getFriendsFromCache,
  rejectFriendRequest,
  removeFriend,
  sendFriendRequest,
} from './friends';

export {
  deleteNotification,
  findNotification,
  isAwaitingAnswer,
  requestNotification,
  settleNotification,
} from './notifications';
export { orThereAlready, signedIn } from './session';

export function registerFriendsHandlers(): void {
  for (const channel of [IPC_CHANNELS.FRIENDS_GET_LIST, IPC_CHANNELS.FRIENDS_GET_CACHED] as const) {
    handle(channel, (_event, { offset, limit } = {}) =>
      plainAnswer(() => getFriendsFromCache(offset, limit)),
    );
  }
  handle(IPC_CHANNELS.FRIEND_REQUEST_SEND, (_event, { username }) =>
    plainAnswer(() => sendFriendRequest(username)),
  );
  handle(IPC_CHANNELS.FRIEND_REQUEST_ACCEPT, (_event, { notificationId }) =>
    plainAnswer(() => acceptFriendRequest(notificationId)),
  );
  handle(IPC_CHANNELS.FRIEND_REQUEST_REJECT, (_event, { notificationId }) =>
    plainAnswer(() => rejectFriendRequest(notificationId)),
  );
  handle(IPC_CHANNELS.FRIEND_REMOVE, (_event, { friendUserId }) =>
    plainAnswer(() => removeFriend(friendUserId)),
  );
  // The rows of the mirror tell who is there; nothing has to be begun for it.
  const { FRIENDS_PRESENCE_SUBSCRIBE, FRIENDS_PRESENCE_UNSUBSCRIBE, FRIEND_JOIN_SERVER } = IPC_CHANNELS;
  for (const channel of [
    FRIENDS_PRESENCE_SUBSCRIBE,
    FRIENDS_PRESENCE_UNSUBSCRIBE,
    FRIEND_JOIN_SERVER,
  ] as const) {
    handle(channel, () => ({ success: true }));
  }
}
