/*
 * Creates, deletes and restores the cloud backups of a shared world. Work that needs the local
 * copy or the host role goes through `hostedWorldOf`, while a cloud-only backup goes straight to
 * the backend. Creations with equal arguments share one run, whereas a second restore of the same
 * server is refused.
 */
import { messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { SingleFlight } from '#node/single-flight';
import { formatStage, stageOf } from '#shared/texts/stages';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { getServerRecord } from '../../servers/list';
import { pauseServer, startExistingServer } from '../../servers/running';
import { getSupabaseCache, updateTableCache } from '../mirror';
import { fetchSharedSettings } from '../shared-settings';
import { broadcastMultihostSetupProgress, deleteBackup } from '../world-transfer';
import { backUpCloudVersion, recordAbandonedVersion } from './cloud-version-backups';
import { type Restore, restoreWorld } from './restore';
import { hostedWorldOf, isShared, sharedServers } from './shared-servers';

interface NewEntry {
  readonly name?: string;
  readonly cloudOnly?: boolean;
}

/**
 * Keyed by cloud server, name and `cloudOnly` as JSON, where an undefined part becomes null: an
 * unnamed backup of "c1" has the key ["c1",null,null].
 */
const newEntries = new SingleFlight<string, void>();

/**
 * Creates a named backup. Unless `cloudOnly` is set, local changes are uploaded first. Concurrent identical calls
 * create one backup.
 */
export const createEntry = (serverId: string, cloudServerId: string, entry: NewEntry): Promise<void> =>
  newEntries.run(JSON.stringify([cloudServerId, entry.name, entry.cloudOnly]), async () => {
    if (entry.cloudOnly) {
      await backUpCloudVersion(cloudServerId, entry.name);
      return;
    }
    const world = hostedWorldOf(serverId);
    // Must finish first, because the backup holds whatever version the cloud has at that moment.
    // If the upload fails, no backup is made and its own error reaches the caller.
    await world.runUrgently(() => world.upload());
    await backUpCloudVersion(cloudServerId, entry.name).catch((cause) => {
      throw new FailureError('backupEntryNotMade', { detail: messageOf(cause) }, { cause });
    });
  });

/** Deletes one backup. Other backups of the same version are kept. */
export async function deleteEntry({
  id,
  server_id,
  timestamp,
}: Pick<CloudBackupEntry, 'id' | 'server_id' | 'timestamp'>): Promise<void> {
  const userId = getSupabaseCache().user?.id;
  const [server] = sharedServers({ userId, cloudServerId: server_id });
  if (!server) throw new FailureError('notSharedWithYou');
  // The kind "send" changes only the cloud, so this is also allowed while a game runs. The id
  // keeps waiting deletions of different backups from being merged into one.
  await hostedWorldOf(server.id).asHost(
    { action: 'deleting backup', about: id, kind: 'send' },
    async (_copy, { signal }) => {
      // Must precede the deletion. With the cloud at 10:00 and this backup at 11:00, a copy noted
      // at 11:00 would otherwise find neither backup nor mark, and `forgetUndoneVersion` would
      // drop its noted version.
      await recordAbandonedVersion(server_id, timestamp);
      await deleteBackup({ server_id, backup_id: id, backup_time: timestamp }, signal);
    },
  );
  updateTableCache('backups', 'DELETE', { old: { id } });
}

const restores = new SingleFlight<string, string | undefined>();

/** `restoreWorld` for a server that may run, which is stopped and started again. */
export async function restoreEntry(serverId: string, restore: Restore): Promise<string | undefined> {
  // Joining the running restore would be wrong, since the second call may name another backup.
  if (restores.has(serverId)) throw new FailureError('restoreUnderWay');
  return restores.run(serverId, async () => {
    const server = await getServerRecord(serverId);
    if (!isShared(server)) throw new FailureError('notSharedWithYou');
    const ids = { supabaseServerId: server.supabaseLocalServerId, localServerId: serverId };
    let startsAgain = false;
    try {
      // The callback stores the answer outside the `try`, so `finally` can read it even if a later
      // step throws.
      await pauseServer(serverId, (mustStartAgain) => {
        startsAgain = mustStartAgain;
      });
      const stage = stageOf('restoringShared');
      await broadcastMultihostSetupProgress({ ...ids, stage, statusMessage: formatStage(stage) });
      const world = hostedWorldOf(serverId);
      const safetyCopy = await world.runUrgently(() => restoreWorld(world, restore));
      if (restore.isFull) {
        // Loaded before the restart below, because the settings would otherwise change while the game runs.
        await fetchSharedSettings(serverId).catch((error) =>
          console.warn('[Shared worlds] The restored settings were not loaded yet:', messageOf(error)),
        );
      }
      await broadcastMultihostSetupProgress({ ...ids, phase: 'complete', statusMessage: 'Backup restored' });
      return safetyCopy;
    } catch (error) {
      const problem = { error: messageOf(error), failure: failureOf(error) };
      await broadcastMultihostSetupProgress({ ...ids, phase: 'failed', ...problem });
      throw error;
    } finally {
      // Runs after success and failure alike, and is not awaited, so the caller gets the result
      // before the server is up.
      if (startsAgain) void startExistingServer(serverId);
    }
  });
}
