import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { application } from '../../../application';
import { updateServerInList } from '../../servers/list';
import { isServerActive, stopExistingServer } from '../../servers/running';
import { backendClient, withSupabaseRetry } from '../backend';
import { isMirrorUserSignedIn } from '../mirror';
import { WorldNotes } from '../world-files';
import { notifyPlayer } from '../world-transfer';
import type { LinkedServer } from './local-files';
import { SettingsNote } from './settings-note';

/** Shared servers that the user is leaving, until the local servers are unlinked. */
const groupsBeingLeft = new Set<string>();

/** Ends a membership on the user's own request, without a message about the lost access. */
export async function leaveWithoutNotice(cloudServerId: string, end: () => Promise<void>): Promise<void> {
  groupsBeingLeft.add(cloudServerId);
  try {
    await end();
  } catch (error) {
    groupsBeingLeft.delete(cloudServerId);
    throw error;
  }
}

async function notifyAccessLost(server: LinkedServer): Promise<void> {
  const { id: serverId, supabaseLocalServerId: cloudServerId, multihostSetupPending } = server;
  // A restored backup can bring a world before the first start.
  const note = new WorldNotes(application.userDataDir).of(serverId);
  const isEmpty = multihostSetupPending && (await note.read()).version === undefined;
  const { failure } = new FailureError(isEmpty ? 'sharedNeverFetched' : 'notSharedWithYou');
  await notifyPlayer({ serverId, cloudServerId }, { direction: 'upload', phase: 'cancelled' }, [failure]);
}

/**
 * Turns a user's shared servers of which they are no longer a member into ordinary local servers. Requires a valid sign-in,
 * because after a sign-out the backend returns no rows either, without an error. Returns false if the check must be repeated.
 */
export async function unlinkLostServers(servers: readonly LinkedServer[]): Promise<boolean> {
  const client = await backendClient();
  const [first] = servers;
  if (!client || !first) return true;
  try {
    const ids = servers.map(({ supabaseLocalServerId }) => supabaseLocalServerId);
    const isCertain = await isMirrorUserSignedIn();
    const { data } = await withSupabaseRetry(() =>
      client
        .from('multihost_servers')
        .select('id')
        .in('id', [...new Set(ids)]),
    );
    const { data: own } = await withSupabaseRetry(() =>
      client
        .from('servers')
        .select('id')
        .eq('owner', first.supabaseUserId)
        .in('id', [...new Set(ids)]),
    );
    if (!isCertain || !data || !own || !(await isMirrorUserSignedIn())) return false;
    const owned = new Set(own.map(({ id }) => id));
    const reachable = new Set(data.map(({ id }) => id));
    for (const server of servers) {
      const { id, supabaseLocalServerId, supabaseUserId } = server;
      if (reachable.has(supabaseLocalServerId)) continue;
      // The row of another owner cannot present this copy to friends, so the copy gets a new one.
      const row = owned.has(supabaseLocalServerId) ? {} : { supabaseLocalServerId: undefined };
      let wasLinked = false;
      let wasRunning = false;
      await updateServerInList(id, (current) => {
        wasLinked = current.supabaseUserId === supabaseUserId;
        // A game started after the unlinking plays a local world, and may continue.
        wasRunning = isServerActive(id);
        const link = { supabaseUserId: undefined, lastUploaded: undefined, account_locked: false };
        return wasLinked ? { ...link, ...row } : {};
      });
      const isLost = wasLinked && !owned.has(supabaseLocalServerId);
      // Another member can host now, and the shared world must not run twice.
      const end = isLost && wasRunning && stopExistingServer(id, { withoutTasks: true });
      await new SettingsNote(id).forget();
      if (isLost && !groupsBeingLeft.delete(supabaseLocalServerId)) await notifyAccessLost(server);
      await end;
    }
    return true;
  } catch (error) {
    console.warn(
      '[checkLostSupabaseLink] Supabase lookup failed for cloud id; skipping unlink for safety:',
      messageOf(error),
    );
    return false;
  }
}
