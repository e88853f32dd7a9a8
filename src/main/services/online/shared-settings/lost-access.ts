import { messageOf } from '#node/errors';
import { updateServerInList } from '../../servers/list';
import { backendClient, withSupabaseRetry } from '../backend';
import { isAskedAsUser } from '../mirror';
import type { LinkedServer } from './local-files';
import { SettingsNote } from './notes';

/**
 * Servers of which the user is no member any more go on as their own. Nothing is unlinked on doubt: an account that has
 * just ended sees no rows either, and gets no error.
 */
export async function unlinkLostServers(servers: readonly LinkedServer[]): Promise<void> {
  const client = await backendClient();
  if (!client || servers.length === 0) return;
  try {
    const ids = servers.map(({ supabaseLocalServerId }) => supabaseLocalServerId);
    const isCertain = await isAskedAsUser();
    const { data } = await withSupabaseRetry(() =>
      client
        .from('multihost_servers')
        .select('id')
        .in('id', [...new Set(ids)]),
    );
    if (!isCertain || !data || !(await isAskedAsUser())) return;
    const reachable = new Set(data.map(({ id }) => id));
    for (const { id, supabaseLocalServerId, supabaseUserId } of servers) {
      if (reachable.has(supabaseLocalServerId)) continue;
      await updateServerInList(id, (server) =>
        server.supabaseUserId === supabaseUserId
          ? { supabaseUserId: undefined, lastUploaded: undefined, account_locked: false }
          : {},
      );
      await new SettingsNote(id).forget();
    }
  } catch (error) {
    console.warn(
      '[checkLostSupabaseLink] Supabase lookup failed for cloud id; skipping unlink for safety:',
      messageOf(error),
    );
  }
}
