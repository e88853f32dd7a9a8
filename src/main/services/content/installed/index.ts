/*
 * The mods and plugins of a server that exists: installed, updated, switched off and removed, and what its players need
 * of them. What the record says is changed here alone, one entry at a time; downloads and deletions are the work of the
 * server's control service.
 */
import { messageOf } from '#node/errors';
import { refusalOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import { handle } from '../../../channels';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';
import { checkCanSkipModBackup } from './backup-advice';
import { installMods, removeMod } from './install';
import { importServerModFiles, syncServerModFilesInternal, toggleServerMod } from './jars';
import { completePackRows } from './pack-files';

export { installFromModrinth } from './from-modrinth';
export { installMods } from './install';
export { finishRemovals } from './jars';

const answer = (work: Promise<void>): Promise<PlainResult> =>
  work.then(() => ({ success: true }) as const, refusalOf);

export function registerInstalledContentHandlers(): void {
  handle(IPC_CHANNELS.SYNC_SERVER_MOD_FILES, (_event, { serverId }) => {
    completePackRows(serverId).catch((error) => console.warn('[Mods] The pack:', messageOf(error)));
    return answer(syncServerModFilesInternal(serverId));
  });
  handle(IPC_CHANNELS.INSTALL_SERVER_MOD, async (_event, { serverId, mods, side }) => {
    try {
      return { success: true, warnings: await installMods(serverId, mods, side) };
    } catch (error) {
      errorRingBufferService.recordFailure({
        category: 'mod_install',
        code: 'MOD_INSTALL_FAILED',
        correlationId: generateCorrelationId('mod'),
        error,
        context: { serverId, modCount: mods.length },
      });
      return refusalOf(error);
    }
  });
  handle(IPC_CHANNELS.REMOVE_SERVER_MOD_FILE, (_event, { serverId, mod, side }) =>
    answer(removeMod(serverId, mod, side)),
  );
  handle(IPC_CHANNELS.TOGGLE_SERVER_MOD_ENABLED, (_event, { serverId, fileName, enable }) =>
    answer(toggleServerMod(serverId, fileName, enable)),
  );
  handle(IPC_CHANNELS.IMPORT_SERVER_MOD_FILES, (_event, { serverId, filePaths }) =>
    answer(importServerModFiles(serverId, filePaths)),
  );
  handle(IPC_CHANNELS.CHECK_CAN_SKIP_MOD_BACKUP, (_event, { serverId, fileName, action }) =>
    checkCanSkipModBackup(serverId, fileName, action).then(
      (advice) => ({ success: true, ...advice }) as const,
      refusalOf,
    ),
  );
}
