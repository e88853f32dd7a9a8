import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { application } from '../../../application';
import { updateServerInList } from '../../servers/list';
import { isServerActive, stopExistingServer } from '../../servers/running';
import { backendClient, withSupabaseRetry } from '../backend';
import { isAskedAsUser } from '../mirror';
import { WorldNotes } from '../world-files';
import { tellPlayer } from '../world-transfer';
import type { LinkedServer } from './local-files';
import { SettingsNote } from './notes';
import { isOwner } from './shared-files';

/** Groups that the user leaves by their own wish, until their servers here are unlinked. */
const left = new Set<string>();

/** Ends a membership by `end`, of which nobody has to tell the user. */
export async function leaveOnPurpose(cloudServerId: string, end: () => Promise<void>): Promise<void> {
  left.add(cloudServerId);
  try {
    await end();
  } catch (error) {
    left.delete(cloudServerId);
    throw error;
  }
}

async function tellEnd(server: LinkedServer): Promise<void> {
  const { id: serverId, supabaseLocalServerId: cloudServerId, multihostSetupPending } = server;
  // A restored backup may have come before the first start.
  const note = new WorldNotes(application.userDataDir).of(serverId);
  const isEmpty = multihostSetupPending && (await note.read()).version === undefined;
  const { failure } = new FailureError(isEmpty ? 'sharedNeverFetched' : 'notSharedWithYou');
  await tellPlayer({ serverId, cloudServerId }, { direction: 'upload', phase: 'cancelled' }, [failure]);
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
      let wasPlayed = false;
      await updateServerInList(id, (current) => {
        wasLinked = current.supabaseUserId === supabaseUserId;
        // A game that is started from now on plays the user's own world.
        wasPlayed = isServerActive(id);
        return wasLinked ? { supabaseUserId: undefined, lastUploaded: undefined, account_locked: false } : {};
      });
      const isLost = wasLinked && !isOwner(supabaseLocalServerId);
      // The others can host from now on: the world would be played twice at the same time.
      const end = isLost && wasPlayed && stopExistingServer(id, { withoutTasks: true });
      await new SettingsNote(id).forget();
      if (isLost && !left.delete(supabaseLocalServerId)) await tellEnd(server);
      await end;
    }
  } catch (error) {
    console.warn(
      '[checkLostSupabaseLink] Supabase lookup failed for cloud id; skipping unlink for safety:',
      messageOf(error),
    );
  }
}
