import { messageOf } from '#node/errors';
import { withFullDriveName } from '#node/failure';
import { copyTree } from '#node/folders/copy';
import { exists } from '#node/paths';
import { folderJournal } from '../../servers/folders';
import { settleMerge } from '../world-files';
import {
  downloadWorld,
  fetchCloudVersion,
  noteAndRestore,
  type SharedWorld,
  tellPlayer,
} from '../world-transfer';
import type { HostedCopy } from './copy-sync';
import type { HostedWorld } from './hosted-world';
import { keepCloudVersion } from './name-version';

export interface Restore {
  readonly backupTime: string;
  readonly isFull?: boolean;
}

/** Makes the world what it was, for all members. Returns the path of a copy of the folder as it was before. */
export async function restoreWorld(world: HostedWorld, restore: Restore): Promise<string> {
  // The version that gives way is whole, and can be restored in its turn.
  await world.leaveNow();
  const work = { action: 'restoring backup', about: restore.backupTime, kind: 'replace' } as const;
  return world.asHost(work, async (copy, signal, confirmRole) => {
    try {
      return await rollBack(copy, restore, signal, confirmRole);
    } catch (error) {
      if (!signal.aborted) await tellSafetyCopy(copy);
      throw error;
    }
  });
}

async function rollBack(
  copy: HostedCopy,
  { backupTime, isFull }: Restore,
  signal: AbortSignal,
  confirmRole: () => Promise<unknown>,
): Promise<string> {
  const { folder, note } = copy;
  const now = new Date();
  const safetyCopy = `${folder}.pre_cloud_restore_${now.getTime()}`;
  const body = {
    server_id: copy.cloudServerId,
    rollback_time: now.toISOString().replace('Z', '+00:00'),
    backup_time: backupTime,
    full_restore: isFull,
  };
  await settleMerge(folder, note);
  try {
    await folderJournal.begin(safetyCopy, 'copy');
    const how = { signal, outerLinks: 'keep', isNewTarget: true } as const;
    await copyTree(folder, safetyCopy, how).catch(withFullDriveName(folder));
    const from = await keepNewestVersion(copy, confirmRole);
    await noteAndRestore(copy, { from, body }, signal);
  } catch (error) {
    // The backup may still be restored later, and the next start then replaces the files of the folder.
    if ((await note.read()).restore) await keepSafetyCopy(copy, safetyCopy);
    else {
      await folderJournal
        .discard(safetyCopy)
        .catch((left) => console.error(`[Shared worlds] ${safetyCopy} was not deleted:`, messageOf(left)));
    }
    throw error;
  }
  await keepSafetyCopy(copy, safetyCopy);
  await downloadWorld(copy, {
    signal,
    isForced: true,
    restoredMs: Date.parse(backupTime),
    ownEvents: 'complete',
    confirm: async () => {}, // the safety copy has all files
  });
  await note.update((stored) => ({ ...stored, safetyCopy: undefined }));
  return safetyCopy;
}

/** Keeps the version that gives way as a backup, and returns which one that is. */
async function keepNewestVersion(
  { cloudServerId }: HostedCopy,
  confirmRole: () => Promise<unknown>,
): Promise<number | undefined> {
  let kept: number | undefined;
  let current = await fetchCloudVersion(cloudServerId);
  do {
    kept = current;
    await keepCloudVersion(cloudServerId, kept, 'Before restoring a backup');
    // The copy can have taken long, or this computer was asleep: another member may host by now, or have played.
    await confirmRole();
    current = await fetchCloudVersion(cloudServerId);
  } while (current !== kept);
  return kept;
}

/** From now on, a crash leaves the copy where it is, and the next start tells the user. */
async function keepSafetyCopy({ note }: SharedWorld, safetyCopy: string): Promise<void> {
  await note.update((stored) => ({ ...stored, safetyCopy }));
  await folderJournal.finish(safetyCopy);
}

/** After a restore that has failed or was cut short: tells the user where the copy of the folder lies. */
export async function tellSafetyCopy(copy: SharedWorld): Promise<void> {
  const { safetyCopy } = await copy.note.read();
  if (safetyCopy === undefined) return;
  if ((await exists(safetyCopy)) && !(await folderJournal.has(safetyCopy))) {
    const note = { code: 'safetyCopyLeft', values: { folder: safetyCopy } } as const;
    await tellPlayer(copy, { direction: 'download', phase: 'downloading' }, [note]);
  }
  await copy.note.update((stored) => ({ ...stored, safetyCopy: undefined }));
}
