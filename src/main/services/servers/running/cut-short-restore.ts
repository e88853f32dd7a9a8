import { dirname, join } from 'node:path';
import { RESTORED_LINKS } from '#node/backup-files';
import { FailureError } from '#node/failure';
import { endInterruptedExchanges, isInterrupted } from '#node/folders/exchange';
import { exists } from '#node/places';
import type { StoredServer } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../control-service';

/** Finishes or undoes a restore that was cut short, before anybody takes the folder elsewhere. */
export async function settleRestore({ id, name, serverPath }: StoredServer): Promise<void> {
  if (!serverPath || !(await exists(dirname(serverPath)))) return;
  await endInterruptedExchanges(serverPath); // no service works in a folder that is missing
  if (!(await isInterrupted(serverPath)) && !(await exists(join(serverPath, RESTORED_LINKS)))) return;
  await askService(await getOrSpawnMcConnectionForServerId(id), 'POST /backups/settle');
  // A control service can outlive the application, and restore on.
  if (await isInterrupted(serverPath)) throw new FailureError('serverBeingRestored', { server: name });
}
