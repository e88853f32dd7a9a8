import { FailureError } from '#node/failure';
import { readServerList } from '../../servers/list';
import { addToWhitelist } from '../../servers/players';
import {
  deleteAnsweredNotification,
  findNotification,
  isAwaitingAnswer,
  requestNotification,
  signedIn,
} from '../friends';
import { ownerOf, serverIdOf } from './invites';

interface Requester {
  readonly minecraftUsername: string;
  readonly minecraftId: string;
}

/** Asks the owner of a server to add a player to the whitelist. */
export async function requestWhitelist(
  server_id: string,
  { minecraftUsername: minecraft_username, minecraftId: minecraft_id }: Requester,
): Promise<void> {
  const { user } = await signedIn();
  const type = 'whitelist_requests';
  const receiver_id = await ownerOf(server_id);
  if (receiver_id === user.id) throw new FailureError('whitelistOfOwnServer');
  if (await isAwaitingAnswer(type, receiver_id, server_id)) throw new FailureError('whitelistRequestPending');
  await requestNotification({ type, receiver_id, server_id, minecraft_username, minecraft_id });
}

/** Adds the requested player to the whitelist. Name and id are checked, because they come from another computer. */
export async function acceptWhitelistRequest(notificationId: string): Promise<void> {
  const { user } = await signedIn();
  const request = findNotification(notificationId, 'whitelist_requests');
  if (!request) throw new FailureError('notificationNotFound');
  const serverId = serverIdOf(request);
  const { minecraft_username: player, minecraft_id: playerId } = request.meta_data ?? {};
  if (!player) throw new FailureError('notificationIncomplete', { field: 'minecraft_username' });
  if (!playerId) throw new FailureError('notificationIncomplete', { field: 'minecraft_id' });
  if (!/^\w{3,16}$/.test(player)) throw new FailureError('playerNameInvalid', { player });
  // Another account of this computer may have a copy of the same shared world.
  const server = (await readServerList()).find(
    ({ supabaseLocalServerId, supabaseUserId = user.id }) =>
      supabaseLocalServerId === serverId && supabaseUserId === user.id,
  );
  if (!server) throw new FailureError('whitelistServerNotHere');
  await addToWhitelist(server.id, player, playerId);
  await deleteAnsweredNotification(notificationId);
}
