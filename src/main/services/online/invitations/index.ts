/* Servers of others: being invited to them, asking to be let in, and those that the user keeps at hand. */
import { plainAnswer } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { deleteNotification } from '../friends';
import { leaveExternalServer, pinExternalServer } from './external-servers';
import { acceptServerInvite, rejectServerInvite, sendServerInvite } from './invites';
import { getRecentlyJoinedServers, moveToFront } from './recently-joined';
import { acceptWhitelistRequest, requestWhitelist } from './whitelist-requests';

export { refreshRecentlyJoinedServers } from './recently-joined';

/** Channels that answer what waits for the user. */
const ANSWERS = [
  [IPC_CHANNELS.SERVER_INVITE_ACCEPT, acceptServerInvite],
  [IPC_CHANNELS.SERVER_INVITE_REJECT, rejectServerInvite],
  [IPC_CHANNELS.WHITELIST_REQUEST_ACCEPT, acceptWhitelistRequest],
  [IPC_CHANNELS.WHITELIST_REQUEST_REJECT, deleteNotification],
] as const;

export function registerInvitationHandlers(): void {
  for (const [channel, answer] of ANSWERS) {
    handle(channel, (_event, { notificationId }) => plainAnswer(() => answer(notificationId)));
  }
  handle(IPC_CHANNELS.SERVER_INVITE_SEND, (_event, { serverId, username }) =>
    plainAnswer(() => sendServerInvite(serverId, username)),
  );
  handle(IPC_CHANNELS.REQUEST_WHITELIST, (_event, { serverId, ...asker }) =>
    plainAnswer(() => requestWhitelist(serverId, asker)),
  );
  handle(IPC_CHANNELS.EXTERNAL_SERVER_PIN, (_event, { serverId, pinned }) =>
    plainAnswer(() => pinExternalServer(serverId, pinned)),
  );
  handle(IPC_CHANNELS.EXTERNAL_SERVER_LEAVE, (_event, { serverId, keepsLastPlay }) =>
    plainAnswer(() => leaveExternalServer(serverId, keepsLastPlay)),
  );
  handle(IPC_CHANNELS.GET_RECENTLY_JOINED_SERVERS, () => getRecentlyJoinedServers());
  handle(IPC_CHANNELS.RECENTLY_JOINED_MOVE_TO_FRONT, (_event, { serverId }) => moveToFront(serverId));
}
