import { messageOf } from '#node/errors';
import { FailureError, withFullDriveName } from '#node/failure';
import { copyTree } from '#node/folders/copy';
import { folderState } from '#node/folders/folder-state';
import { exists } from '#node/paths';
import { folderJournal } from '../../servers/folders';
import { getServerRecord } from '../../servers/list';
import { followRestore } from '../../servers/running';
import { batchTimeOf, isSameFile, listWorld, noteChosenCopy, resolveInterruptedMerge } from '../world-files';
import {
  downloadWorld,
  fetchCloudVersion,
  notifyPlayer,
  recordAndRestore,
  type SharedWorld,
} from '../world-transfer';
import { ensureCloudVersionBackup } from './cloud-version-backups';
import type { HostedCopy } from './copy-sync';
import type { TaskContext } from './host-transfers';
import type { HostedWorld } from './hosted-world';

export interface Restore {
  readonly backupTime: string;
  readonly isFull?: boolean;
}

/**
 * Restores a backup for all members. Returns the path of a copy of the folder from before the restore; undefined if the
 * folder was missing.
 */
export async function restoreWorld(world: HostedWorld, restore: Restore): Promise<string | undefined> {
  // Upload the latest changes first, so that the replaced version can be restored too.
  await world.finishHosting();
  const work = { action: 'restoring backup', about: restore.backupTime, kind: 'replace' } as const;
  return world.asHost(work, async (copy, context) => {
    try {
      return await rollBack(copy, restore, context);
    } catch (error) {
      if (!context.signal.aborted) await notifySafetyCopy(copy);
      throw error;
    }
  });
}

/**
 * Restores a local backup while no game runs. Uploads the latest changes first; the next upload saves the cloud
 * version that it replaces as a backup.
 */
export async function restoreLocally<Result>(
  world: HostedWorld,
  work: () => Promise<Result>,
): Promise<Result> {
  await world.runUrgently(() => world.finishHosting());
  return world.betweenTransfers(async () => {
    const { folder, isSharedFile, note } = await world.currentCopy();
    await note.update((stored) => ({ ...stored, isRestored: true }));
    const result = await work();
    // The next start does not ask which world to use.
    await listWorld(folder, isSharedFile)
      .then((restored) => noteChosenCopy(note, restored))
      .catch((error) => console.warn('[Shared worlds] The restored world was not noted:', messageOf(error)));
    return result;
  });
}

async function rollBack(
  copy: HostedCopy,
  { backupTime, isFull }: Restore,
  { signal, confirmRole }: TaskContext,
): Promise<string | undefined> {
  const { folder, note } = copy;
  const now = new Date();
  const body = {
    server_id: copy.cloudServerId,
    rollback_time: batchTimeOf(now.getTime()),
    backup_time: backupTime,
    full_restore: isFull,
  };
  const state = await folderState(folder);
  if (state === 'silent') throw new FailureError('folderSilent', { folder });
  // The download creates a missing folder, which has nothing to keep.
  const isMissing = state === 'deleted' || state === 'away';
  await resolveInterruptedMerge(folder, note);
  const earlierCopy = isMissing ? undefined : await findSafetyCopy(copy);
  const safetyCopy = isMissing ? undefined : (earlierCopy ?? `${folder}.pre_cloud_restore_${now.getTime()}`);
  try {
    if (safetyCopy && !earlierCopy) {
      await folderJournal.begin(safetyCopy, 'copy');
      const options = { signal, outerLinks: 'keep', isNewTarget: true } as const;
      await copyTree(folder, safetyCopy, options).catch(withFullDriveName(folder));
    }
    const from = await keepNewestVersion(copy, confirmRole);
    await recordAndRestore(copy, { from, body }, signal);
  } catch (error) {
    // The backend may still carry out the restore, and the next start would then replace the folder's files.
    if ((await note.read()).restore) await keepSafetyCopy(copy, safetyCopy);
    else if (safetyCopy && !earlierCopy) {
      await folderJournal
        .discard(safetyCopy)
        .catch((error) => console.error(`[Shared worlds] ${safetyCopy} was not deleted:`, messageOf(error)));
    }
    throw error;
  }
  await keepSafetyCopy(copy, safetyCopy);
  await downloadWorld(copy, {
    signal,
    isForced: true,
    restoredMs: Date.parse(backupTime),
    ownEvents: 'complete',
    confirm: async () => {}, // the safety copy contains all replaced files
  });
  // The game may be older than the restored world.
  const server = await getServerRecord(copy.serverId);
  if (server) await followRestore(server, {}, { canAsk: false });
  await note.update((stored) => ({ ...stored, safetyCopy: undefined, keptSafetyCopy: undefined }));
  return safetyCopy;
}

/** Finds the safety copy of an earlier attempt if it still has the same shared files as the folder. */
async function findSafetyCopy({ folder, isSharedFile, note }: SharedWorld): Promise<string | undefined> {
  const { keptSafetyCopy } = await note.read();
  if (keptSafetyCopy === undefined || !(await exists(keptSafetyCopy))) return undefined;
  const [now, then] = await Promise.all([
    listWorld(folder, isSharedFile),
    listWorld(keptSafetyCopy, isSharedFile),
  ]);
  const isSame = [...now.files].every(([path, file]) => isSameFile(file, then.files.get(path)));
  return isSame && now.files.size === then.files.size ? keptSafetyCopy : undefined;
}

/** Saves the current cloud version as a backup and returns its time. */
async function keepNewestVersion(
  { cloudServerId }: HostedCopy,
  confirmRole: () => Promise<unknown>,
): Promise<number | undefined> {
  let kept: number | undefined;
  let current = await fetchCloudVersion(cloudServerId);
  do {
    kept = current;
    await ensureCloudVersionBackup(cloudServerId, kept, 'Before restoring a backup');
    // Another member may have hosted or played while the folder was copied or this computer was asleep.
    await confirmRole();
    current = await fetchCloudVersion(cloudServerId);
  } while (current !== kept);
  return kept;
}

/** After this, a crash no longer deletes the safety copy, and the next start tells the user its path. */
async function keepSafetyCopy({ note }: SharedWorld, safetyCopy: string | undefined): Promise<void> {
  if (safetyCopy === undefined) return;
  await note.update((stored) => ({ ...stored, safetyCopy }));
  await folderJournal.finish(safetyCopy);
}

/** Tells the user where the safety copy is after a failed or interrupted restore. */
export async function notifySafetyCopy(copy: SharedWorld): Promise<void> {
  const { safetyCopy } = await copy.note.read();
  if (safetyCopy === undefined) return;
  if ((await exists(safetyCopy)) && !(await folderJournal.has(safetyCopy))) {
    const message = { code: 'safetyCopyLeft', values: { folder: safetyCopy } } as const;
    await notifyPlayer(copy, { direction: 'download', phase: 'downloading' }, [message]);
  }
  await copy.note.update((stored) => ({
    ...stored,
    safetyCopy: undefined,
    keptSafetyCopy: safetyCopy,
  }));
}
