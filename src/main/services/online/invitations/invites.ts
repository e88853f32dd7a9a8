import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { CloudServerRow, NotificationRow } from '#shared/types/backend-rows';
import type { ServerInvite } from '#shared/types/contract/online/social';
import type { StoredServer } from '#shared/types/server-record';
import { getServerRecord } from '../../servers/list';
import { withSupabaseRetry } from '../backend';
import {
  deleteAnsweredNotification,
  deleteNotification,
  findNotification,
  ignoreDuplicate,
  isAwaitingAnswer,
  requestNotification,
  signedIn,
} from '../friends';
import { fetchSupabaseWithCache, lookUpUser } from '../mirror';
import { publishServers } from '../server-rows';
import { addOrMoveToFront, toRecentlyJoined } from './recently-joined';

/** The owner of a server. Undefined when the signed-in user may not see the server. */
async function findOwner(serverId: string): Promise<string | undefined> {
  const { client } = await signedIn();
  const { data } = await withSupabaseRetry(() =>
    client.from('servers').select('owner').eq('id', serverId).maybeSingle<Pick<CloudServerRow, 'owner'>>(),
  );
  return data?.owner;
}

export async function ownerOf(serverId: string): Promise<string> {
  const owner = await findOwner(serverId);
  if (!owner) throw new FailureError('sharedServerNotFound');
  return owner;
}

/** The error for a server of this computer that belongs to another account, with the account's name if it is known. */
async function describeOtherOwner({ name, supabaseUserId }: StoredServer, userId: string): Promise<Error> {
  const server = name ?? '';
  if (!supabaseUserId || supabaseUserId === userId)
    return new FailureError('inviteOfOtherAccount', { server });
  const filters = [{ column: 'id', operator: 'eq', value: supabaseUserId }] as const;
  const query = { table: 'users', select: ['id', 'username'], filters };
  const [account] = (await fetchSupabaseWithCache({ query })).fetchedEntries;
  return account?.username
    ? new FailureError('inviteOfAccount', { server, owner: String(account.username) })
    : new FailureError('inviteOfOtherAccount', { server });
}

/** The id of the server that a notification is about. */
export function serverIdOf({ meta_data, server_id }: NotificationRow): string {
  const id = meta_data?.server_id || server_id;
  if (!id) throw new FailureError('notificationIncomplete', { field: 'server_id' });
  return id;
}

/** Another user may have taken a name that this computer remembers, so the backend is asked for it. */
async function findInvited({ username, userId }: ServerInvite): Promise<string> {
  const id = userId ?? (await lookUpUser(username))?.id;
  if (!id) throw new FailureError('accountNotFound');
  return id;
}

/** Invites a user to a server of this computer. */
export async function sendServerInvite(invite: ServerInvite): Promise<void> {
  const { serverId: localServerId } = invite;
  if (!(await getServerRecord(localServerId))?.supabaseLocalServerId) await publishServers(); // creates the row
  const server = await getServerRecord(localServerId);
  if (!server) throw new FailureError('sharedServerNotFound');
  const server_id = server.supabaseLocalServerId;
  if (!server_id) throw new FailureError('serverNotShared');
  const { user } = await signedIn();
  const owner = await findOwner(server_id);
  if (!owner) throw await describeOtherOwner(server, user.id);
  if (owner !== user.id) throw new FailureError('inviteNeedsOwner');
  const receiver_id = await findInvited(invite);
  if (receiver_id === user.id) throw new FailureError('inviteToSelf');
  if (await isAwaitingAnswer('server_invites', receiver_id, server_id))
    throw new FailureError('invitePending');
  await requestNotification({ type: 'server_invites', receiver_id, server_id });
}

async function readServer(id: string): Promise<CloudServerRow | undefined> {
  const filters = [{ column: 'id', operator: 'eq', value: id }] as const;
  const { fetchedEntries } = await fetchSupabaseWithCache({ query: { table: 'servers', filters } });
  return fetchedEntries[0] as CloudServerRow | undefined;
}

/**
 * Gives the invited user access to the server by adding them as a guest. Also for a public server, which
 * may become private later.
 */
async function addSelfAsGuest(server_id: string): Promise<CloudServerRow> {
  const { client, user } = await signedIn();
  const access = { server_id, user_id: user.id };
  try {
    await withSupabaseRetry(async () =>
      ignoreDuplicate(await client.from('multihost_server_users').insert(access)),
    );
  } catch (error) {
    console.warn('[externalServersService] Could not add the invited user:', messageOf(error));
    if (error instanceof FailureError) throw error; // the backend does not answer
    throw new FailureError('invitedServerNotRead', undefined, { cause: error });
  }
  const opened = await readServer(server_id);
  if (!opened) throw new FailureError('invitedServerNotRead');
  return opened;
}

function findInvite(notificationId: string): NotificationRow {
  const invite = findNotification(notificationId, 'server_invites');
  if (!invite) throw new FailureError('inviteNotFound');
  return invite;
}

export async function acceptServerInvite(notificationId: string): Promise<void> {
  await signedIn();
  const server = await addSelfAsGuest(serverIdOf(findInvite(notificationId)));
  await addOrMoveToFront(toRecentlyJoined(server));
  await deleteAnsweredNotification(notificationId);
}

export async function rejectServerInvite(notificationId: string): Promise<void> {
  await signedIn();
  await deleteNotification(findInvite(notificationId).id);
}
