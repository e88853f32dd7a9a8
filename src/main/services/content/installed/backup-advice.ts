import { isSoundBackup } from '#node/backup-files';
import type { BackupAdvice, BackupReason } from '#shared/types/contract/content/installed';
import type { StoredServer } from '#shared/types/server-record';
import { backupsOf } from '../../servers/backups';
import { isServerActive } from '../../servers/running';
import { checkServerModDependencies } from '../jars';
import { jarName } from './folders';
import { findContentServer } from './server';

const RECENT_MS = 30 * 60_000;
/** The last activity in the record is saved with a small delay. */
const ACTIVITY_MS = 60_000;

/** Why the newest backup, made at `backupAt`, does not contain the current state of the server. */
export function staleness(
  { lastStartedAt, lastStoppedAt, lastActive = 0 }: StoredServer,
  backupAt: number | undefined,
  now: number,
): BackupReason | undefined {
  if (!backupAt || now - backupAt > RECENT_MS || backupAt > now) return 'no-recent-backup';
  if ((lastStartedAt ?? 0) > backupAt) return 'server-started-after-backup';
  // A server that stopped after its backup was probably played on in between.
  const isPlayedOn =
    (lastStoppedAt ?? 0) > backupAt || (!lastStartedAt && lastActive - backupAt > ACTIVITY_MS);
  return isPlayedOn ? 'server-active-after-backup' : undefined;
}

/** Whether a mod or plugin can be changed without offering a backup first. */
export async function checkCanSkipModBackup(
  serverId: string,
  fileName: string,
  action: 'enable' | 'disable',
): Promise<BackupAdvice> {
  const { record, serverPath, kind } = await findContentServer(serverId);
  if (action === 'disable') {
    const { dependents } = await checkServerModDependencies(
      serverPath,
      jarName(fileName),
      kind === 'plugins',
    );
    if (dependents.length > 0) return { canSkip: false, reason: 'has-dependents', dependents };
  }
  if (isServerActive(serverId)) return { canSkip: false, reason: 'server-running' };
  const newest = (await backupsOf(serverId)).find(isSoundBackup);
  const reason = staleness(record, newest?.ts, Date.now());
  return reason ? { canSkip: false, reason } : { canSkip: true };
}
