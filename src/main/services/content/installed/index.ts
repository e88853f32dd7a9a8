/*
 * Installs, updates, disables and removes the mods and plugins of existing servers, and lists the mods that players
 * need. Only this folder changes these lists in the record. The control service downloads and deletes the files.
 */
import { messageOf } from '#node/errors';
import { failureOf, refusalOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';
import { checkCanSkipModBackup } from './backup-advice';
import { installMods, removeMod } from './install';
import { importServerModFiles, packJarsOf, syncServerModFilesInternal, toggleServerMod } from './jars';
import { installListed, installPlugin, removeFile, removeServerPlugin } from './listed';
import { completePackRows } from './pack-files';
import { getRequiredClientMods, setRequiredClientMods } from './required-mods';
import { findContentServer } from './server';

export { installFromModrinth } from './from-modrinth';
export { installMods } from './install';
export { finishRemovals, followSwitches, listLoaderApi } from './jars';
export { withSwitchesOf } from './lists';
export { alignRequiredModsCfClientPack, completePackRows } from './pack-files';
export { removeDuplicatesOfUserJars, withFreeName } from './same-jars';

/**
 * Reads the record anew, so a handler has to call this after its change has been saved. A server
 * without such a list gives an empty one.
 */
const listsOf = async (serverId: string) => {
  const { required_mods: mods = [], selectedPlugins: plugins = [] } = (await findContentServer(serverId))
    .record;
  return { mods, plugins };
};

/**
 * Handlers passed to `handle` build the whole reply themselves, with `success` and a caught
 * failure. Those passed to `handlePlain` return the bare value and let errors through.
 */
export function registerInstalledContentHandlers(): void {
  handle(IPC_CHANNELS.GET_REQUIRED_CLIENT_MODS, async (_event, { serverId }) => {
    try {
      return { success: true, mods: await getRequiredClientMods(serverId) };
    } catch (error) {
      // An unreadable list still counts as a success, so a caller can tell it from an empty list
      // only by `failure`.
      return { success: true, mods: [], failure: failureOf(error) };
    }
  });
  handlePlain(IPC_CHANNELS.SET_REQUIRED_CLIENT_MODS, (_event, { serverId, mods }) =>
    setRequiredClientMods(serverId, mods),
  );
  handlePlain(IPC_CHANNELS.SYNC_SERVER_MOD_FILES, async (_event, { serverId }) => {
    // Not awaited, so the reply does not wait for these details and may lack them. It needs its
    // own `catch`, because a rejection would otherwise be unhandled.
    completePackRows(serverId).catch((error) =>
      console.warn('[Mods] The modpack details were not completed:', messageOf(error)),
    );
    // The sync has to end before `listsOf` reads the record, or the reply would show the lists
    // from before it.
    await syncServerModFilesInternal(serverId);
    return { ...(await listsOf(serverId)), packJars: await packJarsOf(serverId) };
  });
  handle(IPC_CHANNELS.INSTALL_SERVER_MOD, async (_event, { serverId, mods, side }) => {
    try {
      // With a side, the last of `mods` is the chosen one and the others are its dependencies.
      // Without a side, `installListed` takes the request instead.
      const warnings = side ? await installMods(serverId, mods, side) : await installListed(serverId, mods);
      return { success: true, warnings };
    } catch (error) {
      // The same id goes into the recorded failure and the reply, so that a message shown to the
      // user can be matched to its entry.
      const correlationId = generateCorrelationId('mod');
      errorRingBufferService.recordFailure({
        category: 'mod_install',
        code: 'MOD_INSTALL_FAILED',
        correlationId,
        error,
        context: { serverId, modCount: mods?.length },
      });
      return { ...refusalOf(error), correlationId };
    }
  });
  handle(IPC_CHANNELS.REMOVE_SERVER_MOD_FILE, async (_event, { serverId, mod, side }) => {
    try {
      // Without a side, `removeFile` supplies the remaining fields of the reply. With one,
      // `removeMod` returns only the deleted names, so the empty `warnings` is added here.
      if (!side) return { success: true, ...(await removeFile(serverId, mod)) };
      return { success: true, deletedFiles: await removeMod(serverId, mod, side), warnings: [] };
    } catch (error) {
      return { ...refusalOf(error), deletedFiles: [], warnings: [] };
    }
  });
  handlePlain(IPC_CHANNELS.ADD_SERVER_PLUGIN, (_event, { serverId, plugin }) =>
    installPlugin(serverId, plugin),
  );
  handlePlain(IPC_CHANNELS.REMOVE_SERVER_PLUGIN, (_event, { serverId, projectId }) =>
    removeServerPlugin(serverId, projectId),
  );
  handlePlain(IPC_CHANNELS.TOGGLE_SERVER_MOD_ENABLED, (_event, { serverId, fileName, enable }) =>
    toggleServerMod(serverId, fileName, enable),
  );
  handlePlain(IPC_CHANNELS.IMPORT_SERVER_MOD_FILES, async (_event, { serverId, filePaths }) => {
    await importServerModFiles(serverId, filePaths);
    return listsOf(serverId);
  });
  // The second callback of `then` handles only a rejected check. `canSkip` comes after the spread,
  // so after a failed check the backup is never reported as one that can be skipped.
  handle(IPC_CHANNELS.CHECK_CAN_SKIP_MOD_BACKUP, (_event, { serverId, fileName, action }) =>
    checkCanSkipModBackup(serverId, fileName, action).then(
      (advice) => ({ success: true, ...advice }) as const,
      (error) => ({ ...refusalOf(error), canSkip: false }) as const,
    ),
  );
}
