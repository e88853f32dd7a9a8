import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { updateServerInList } from '../../servers/list';
import { isServerActive, stopExistingServer } from '../../servers/running';
import { backendClient, withSupabaseRetry } from '../backend';
import { isAskedAsUser } from '../mirror';
import { tellPlayer } from '../world-transfer';
import type { LinkedServer } from './local-files';
import { SettingsNote } from './notes';
import { isOwner } from './shared-files';

/** The others can host from now on: the world would be played twice at the same time. */
async function endGameOfGroup({ id: serverId, supabaseLocalServerId }: LinkedServer): Promise<void> {
  if (!isServerActive(serverId)) return;
  const world = { serverId, cloudServerId: supabaseLocalServerId };
  const { failure } = new FailureError('notSharedWithYou');
  await tellPlayer(world, { direction: 'upload', phase: 'cancelled' }, [failure]);
  await stopExistingServer(serverId, { withoutTasks: true });
}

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
    for (const server of servers) {
      const { id, supabaseLocalServerId, supabaseUserId } = server;
      if (reachable.has(supabaseLocalServerId)) continue;
      let wasLinked = false;
      await updateServerInList(id, (current) => {
        wasLinked = current.supabaseUserId === supabaseUserId;
        return wasLinked ? { supabaseUserId: undefined, lastUploaded: undefined, account_locked: false } : {};
      });
      await new SettingsNote(id).forget();
      if (wasLinked && !isOwner(supabaseLocalServerId)) await endGameOfGroup(server);
    }
  } catch (error) {
    console.warn(
      '[checkLostSupabaseLink] Supabase lookup failed for cloud id; skipping unlink for safety:',
      messageOf(error),
    );
  }
}
