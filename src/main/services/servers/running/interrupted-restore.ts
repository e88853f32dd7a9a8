import { dirname, join } from 'node:path';
import { RESTORED_LINKS } from '#node/backup-files';
import { FailureError } from '#node/failure';
import { endInterruptedExchanges, isInterrupted } from '#node/folders/exchange';
import { exists } from '#node/paths';
import type { StoredServer } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../control-service';

/** Completes or undoes an interrupted restore, so that the folder can be moved or copied. */
export async function finishInterruptedRestore({ id, name, serverPath }: StoredServer): Promise<void> {
  if (!serverPath || !(await exists(dirname(serverPath)))) return;
  await endInterruptedExchanges(serverPath); // a control service needs an existing folder
  if (!(await isInterrupted(serverPath)) && !(await exists(join(serverPath, RESTORED_LINKS)))) return;
  await askService(await getOrSpawnMcConnectionForServerId(id), 'POST /backups/settle');
  // A control service from an earlier run of the application may still be restoring.
  if (await isInterrupted(serverPath)) throw new FailureError('serverBeingRestored', { server: name });
}
