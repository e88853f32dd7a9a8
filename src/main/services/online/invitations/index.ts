/* Invitations to other users' servers, whitelist requests and the list of recently joined servers. */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { deleteNotification } from '../friends';
import { leaveExternalServer, pinExternalServer } from './external-servers';
import { acceptServerInvite, rejectServerInvite, sendServerInvite } from './invites';
import { getRecentlyJoinedServers, moveToFront } from './recently-joined';
import { acceptWhitelistRequest, requestWhitelist } from './whitelist-requests';

export { refreshRecentlyJoinedServers } from './recently-joined';

/** Channels that answer a notification. */
const ANSWERS = [
  [IPC_CHANNELS.SERVER_INVITE_ACCEPT, acceptServerInvite],
  [IPC_CHANNELS.SERVER_INVITE_REJECT, rejectServerInvite],
  [IPC_CHANNELS.WHITELIST_REQUEST_ACCEPT, acceptWhitelistRequest],
  [IPC_CHANNELS.WHITELIST_REQUEST_REJECT, deleteNotification],
] as const;

/**
 * Connects the channels to their functions. It has to run before the window sends its first
 * request on one of them.
 */
export function registerInvitationHandlers(): void {
  for (const [channel, answer] of ANSWERS) {
    // Every function in the table needs just the notification's id and finds the rest itself.
    handlePlain(channel, (_event, { notificationId }) => answer(notificationId));
  }
  handlePlain(IPC_CHANNELS.SERVER_INVITE_SEND, (_event, invite) => sendServerInvite(invite));
  // The rest pattern gathers the player's name and id, so `serverId` does not end up among the
  // requester's details.
  handlePlain(IPC_CHANNELS.REQUEST_WHITELIST, (_event, { serverId, ...requester }) =>
    requestWhitelist(serverId, requester),
  );
  handlePlain(IPC_CHANNELS.EXTERNAL_SERVER_PIN, (_event, { serverId, pinned }) =>
    pinExternalServer(serverId, pinned),
  );
  // `keepsLastPlay` may be left out of the request and is then passed on as undefined.
  handlePlain(IPC_CHANNELS.EXTERNAL_SERVER_LEAVE, (_event, { serverId, keepsLastPlay }) =>
    leaveExternalServer(serverId, keepsLastPlay),
  );
  // `handlePlain` wraps its outcome in an object with `success`, while a function registered with
  // `handle` gives its result as the answer, here the list itself.
  handle(IPC_CHANNELS.GET_RECENTLY_JOINED_SERVERS, () => getRecentlyJoinedServers());
  handle(IPC_CHANNELS.RECENTLY_JOINED_MOVE_TO_FRONT, (_event, { serverId }) => moveToFront(serverId));
}
