import { namingFullDrive } from '#node/failure';
import { copyTree } from '#node/folders/copy';
import { removeTree } from '#node/folders/remove';
import { settleMerge } from '../world-files';
import { downloadWorld, fetchCloudVersion, noteAndRestore } from '../world-transfer';
import type { HostedCopy, HostedWorld } from './hosted-world';
import { keepCloudVersion } from './name-version';

export interface Restore {
  readonly backupTime: string;
  readonly isFull?: boolean;
}

/** Makes the world what it was, for everybody. Answers where the copy of the folder lies as it was before. */
export async function restoreWorld(world: HostedWorld, restore: Restore): Promise<string> {
  // The version that gives way is whole, and can be restored in its turn.
  await world.leaveNow();
  const work = { action: 'restoring backup', about: restore.backupTime, kind: 'replace' } as const;
  return world.asHost(work, (copy, signal, confirmRole) => rollBack(copy, restore, signal, confirmRole));
}

async function rollBack(
  copy: HostedCopy,
  { backupTime, isFull }: Restore,
  signal: AbortSignal,
  confirmRole: () => Promise<unknown>,
): Promise<string> {
  const { folder, note, cloudServerId } = copy;
  const now = new Date();
  const aside = `${folder}.pre_cloud_restore_${now.getTime()}`;
  await settleMerge(folder, note);
  const keepBoth = async () => {
    await copyTree(folder, aside, { signal, outerLinks: 'keep' }).catch(namingFullDrive(folder));
    // Others may have played it since this copy was the newest, and their next start replaces their copies unasked.
    let kept: number | undefined;
    let current = await fetchCloudVersion(cloudServerId);
    do {
      kept = current;
      await keepCloudVersion(cloudServerId, kept, 'Before restoring a backup');
      // The copy can have taken long, or this computer was asleep: somebody else may host by now, or have played.
      await confirmRole();
      current = await fetchCloudVersion(cloudServerId);
    } while (current !== kept);
    return kept;
  };
  const from = await keepBoth().catch(async (error) => {
    await removeTree(aside);
    throw error;
  });
  const body = {
    server_id: cloudServerId,
    rollback_time: now.toISOString().replace('Z', '+00:00'),
    backup_time: backupTime,
    full_restore: isFull,
  };
  await noteAndRestore(copy, { from, body }, signal).catch(async (error) => {
    // Nothing was restored, and nothing will be.
    if (!(await note.read()).restore) await removeTree(aside);
    throw error;
  });
  await downloadWorld(copy, {
    signal,
    isForced: true,
    restoredMs: Date.parse(backupTime),
    ownEvents: 'complete',
    confirm: async () => {}, // the folder lies aside as it was
  });
  return aside;
}
