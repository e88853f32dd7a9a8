import { rm } from 'node:fs/promises';
import { messageOf } from '#node/errors';
import { FailureError, failureOf } from '#node/failure';
import { copyTree } from '#node/folders/copy';
import { reliableRetry } from '#node/retry';
import { SingleFlight } from '#node/single-flight';
import type { CloudBackupEntry } from '#shared/types/backend-rows';
import { getServerRecord } from '../../servers/list';
import { isServerActive, startExistingServer, stopExistingServer } from '../../servers/running';
import { askWebApi } from '../backend';
import { getSupabaseCache, updateTableCache } from '../mirror';
import { settleMerge } from '../world-files';
import { broadcastMultihostSetupProgress, downloadWorld } from '../world-transfer';
import type { HostedCopy } from './hosted-world';
import { nameCloudVersion } from './name-version';
import { hostedWorldOf, isShared, sharedServers } from './shared-servers';

/** The web interface does this within seconds, also for thousands of files. */
const PATIENCE_MS = 60_000;

const ask = (name: string, body: object, signal: AbortSignal) =>
  reliableRetry(
    () =>
      askWebApi(`/api/cloud/${name}`, { method: 'POST', what: name, body, signal, timeoutMs: PATIENCE_MS }),
    { signal, maxRetries: 2 },
  );

/** Names a version. Without `cloudOnly` it is the one of this moment, which is sent first. */
export async function createEntry(
  serverId: string,
  cloudServerId: string,
  { name, cloudOnly }: { readonly name?: string; readonly cloudOnly?: boolean },
): Promise<void> {
  if (cloudOnly) {
    await nameCloudVersion(cloudServerId, name);
    return;
  }
  await hostedWorldOf(serverId).upload();
  await nameCloudVersion(cloudServerId, name).catch((cause) => {
    throw new FailureError('backupEntryNotMade', { detail: messageOf(cause) }, { cause });
  });
}

export async function deleteEntry(cloudServerId: string, timestamp: string): Promise<void> {
  const [server] = sharedServers({ cloudServerId });
  if (!server) throw new FailureError('notSharedWithYou');
  await hostedWorldOf(server.id).asHost(
    { action: 'deleting backup', about: timestamp, kind: 'send' },
    (_copy, signal) => ask('delete-backup', { server_id: cloudServerId, backup_time: timestamp }, signal),
  );
  const isIt = (entry: CloudBackupEntry) =>
    entry.server_id === cloudServerId && entry.timestamp === timestamp;
  for (const entry of getSupabaseCache().backups.filter(isIt)) {
    updateTableCache('backups', 'DELETE', { old: { ...entry } });
  }
}

const restores = new SingleFlight<string, string>();

export interface Restore {
  readonly backupTime: string;
  readonly isFull?: boolean;
}

/** Makes the world what it was, for everybody. Answers where the copy of the folder lies as it was before. */
export async function restoreEntry(serverId: string, restore: Restore): Promise<string> {
  if (restores.has(serverId)) throw new FailureError('restoreUnderWay');
  return restores.run(serverId, async () => {
    const server = await getServerRecord(serverId);
    if (!isShared(server)) throw new FailureError('notSharedWithYou');
    const of = { supabaseServerId: server.supabaseLocalServerId, localServerId: serverId };
    const wasRunning = isServerActive(serverId);
    if (wasRunning) await stopExistingServer(serverId, { waitForFullState: true });
    const world = hostedWorldOf(serverId);
    // The version that gives way is whole, and can be restored in its turn.
    await world.leaveNow();
    try {
      await broadcastMultihostSetupProgress({ ...of, statusMessage: 'Restoring cloud backup…' });
      const action = { action: 'restoring backup', about: restore.backupTime, kind: 'replace' } as const;
      const aside = await world.asHost(action, (copy, signal) => rollBack(copy, restore, signal));
      await broadcastMultihostSetupProgress({ ...of, phase: 'complete', statusMessage: 'Backup restored' });
      if (wasRunning) void startExistingServer(serverId);
      return aside;
    } catch (error) {
      const problem = { error: messageOf(error), failure: failureOf(error) };
      await broadcastMultihostSetupProgress({ ...of, phase: 'failed', ...problem });
      throw error;
    }
  });
}

async function rollBack(
  copy: HostedCopy,
  { backupTime, isFull }: Restore,
  signal: AbortSignal,
): Promise<string> {
  const { folder, note, cloudServerId } = copy;
  const now = new Date();
  const aside = `${folder}.pre_cloud_restore_${now.getTime()}`;
  await settleMerge(folder, note);
  await copyTree(folder, aside, { signal, outerLinks: 'keep' }).catch(async (error) => {
    await rm(aside, { recursive: true, force: true });
    throw error;
  });
  // Others may have played it since this copy was the newest, and their next start replaces their copies unasked.
  await nameCloudVersion(cloudServerId, 'Before restoring a backup');
  // First: whatever happens from here on, the next start fetches what the cloud has then.
  await note.update((stored) => ({ ...stored, version: undefined }));
  const body = {
    server_id: cloudServerId,
    rollback_time: now.toISOString().replace('Z', '+00:00'),
    backup_time: backupTime,
    full_restore: isFull,
  };
  await ask('rollback-server', body, signal);
  await downloadWorld(copy, {
    signal,
    isForced: true,
    restoredMs: Date.parse(backupTime),
    ownEvents: 'complete',
    confirm: async () => {}, // the folder lies aside as it was
  });
  return aside;
}
