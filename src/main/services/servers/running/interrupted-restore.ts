import { dirname, join } from 'node:path';
import { RESTORED_CONTENT, RESTORED_LINKS } from '#node/backup-files';
import { errorOf, FailureError } from '#node/failure';
import { endInterruptedExchanges, isBeingExchanged, isInterrupted } from '#node/folders/exchange';
import { exists } from '#node/paths';
import type { RestoredContent } from '#shared/types/control/backups';
import type { StoredServer } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../control-service';
import { followRestore } from './restored-record';
import type { Run } from './run';
import { findServerWithFolder } from './starting';

const isRestoreLeft = async (folder: string): Promise<boolean> =>
  (await isInterrupted(folder)) ||
  (await exists(join(folder, RESTORED_LINKS))) ||
  (await exists(join(folder, RESTORED_CONTENT)));

/**
 * Completes or undoes an interrupted restore. Returns the content of the last restore, until `followRestore` has updated
 * the record to it.
 */
export async function settleRestore({
  id,
  name,
  serverPath,
}: StoredServer): Promise<RestoredContent | undefined> {
  if (!serverPath || !(await exists(dirname(serverPath)))) return undefined;
  await endInterruptedExchanges(serverPath); // a control service needs an existing folder
  if (!(await isRestoreLeft(serverPath))) return undefined;
  const { restored } = await askService(await getOrSpawnMcConnectionForServerId(id), 'POST /backups/settle');
  // A control service from an earlier run of the application may still be restoring.
  if (await isBeingExchanged(serverPath)) throw new FailureError('serverBeingRestored', { server: name });
  return restored;
}

/** Completes or undoes an interrupted restore, and updates the record to the restored content. */
export async function finishInterruptedRestore(server: StoredServer): Promise<void> {
  const restored = await settleRestore(server);
  if (restored) await followRestore(server, restored, { canAsk: false });
}

/** Like `finishInterruptedRestore`, before a start. Throws if the game is older than the restored world. */
export async function finishRestoreBeforeStart(run: Run): Promise<void> {
  const restored = await settleRestore(run.record);
  if (!restored) return;
  const question = await followRestore(run.record, restored, { canAsk: !run.isUnattended });
  if (question) throw errorOf(question);
  run.server = await findServerWithFolder(run.serverId);
}
