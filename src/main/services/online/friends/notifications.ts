import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { NotificationRow } from '#shared/types/backend-rows';
import { askWebApi, withSupabaseRetry } from '../backend';
import { getSupabaseCache, updateTableCache } from '../mirror';
import { signedIn } from './session';

type Type = NotificationRow['type'];

const REFUSALS = {
  friends: 'friendRequestRefused',
  server_invites: 'inviteRefused',
  whitelist_requests: 'whitelistRequestRefused',
} as const;

interface NewNotification {
  readonly type: Type;
  readonly receiver_id: string;
  readonly server_id?: string;
  readonly minecraft_username?: string;
  readonly minecraft_id?: string;
}

/** Sends a request to another user. Only the web API may write notifications for others. */
export async function requestNotification(body: NewNotification): Promise<void> {
  const what = (status: number) => new FailureError(REFUSALS[body.type], { status });
  await askWebApi('/api/supabase/add_notification', { method: 'POST', body, what });
}

/** A notification that waits for an answer of the signed-in user. */
export const findNotification = (id: string, type: Type): NotificationRow | undefined =>
  getSupabaseCache().notifications.find((row) => row.id === id && row.type === type);

/** Whether the user has sent this kind of request about the server and waits for the answer. */
export async function isAwaitingAnswer(type: Type, receiverId: string, serverId: string): Promise<boolean> {
  const { client, user } = await signedIn();
  try {
    const { data } = await withSupabaseRetry(() =>
      client
        .from('notifications')
        .select('id')
        .match({ type, receiver_id: receiverId, sender_id: user.id })
        .eq('meta_data->>server_id', serverId)
        .limit(1),
    );
    return Boolean(data?.length);
  } catch (error) {
    console.warn('[externalServersService] Could not read the sent requests:', messageOf(error));
    throw new FailureError('requestsNotChecked', undefined, { cause: error });
  }
}

export async function deleteNotification(id: string): Promise<void> {
  const { client } = await signedIn();
  await withSupabaseRetry(() => client.from('notifications').delete().eq('id', id));
  updateTableCache('notifications', 'DELETE', { old: { id } });
}

/** Deletes a notification after its answer has taken effect. If that fails, the user can answer it again. */
export const deleteAnsweredNotification = (id: string): Promise<void> =>
  deleteNotification(id).catch((error) =>
    console.warn('[friendsHandlers] Could not delete an answered notification:', messageOf(error)),
  );
