/*
 * Connects the window's channels for the server list to the objects that do the work. Renaming and
 * updating share one local function, `edit`, which checks the name and changes the list in a
 * single step; the remaining channels mostly pass their arguments on to removal, relocation or the
 * backup copies. Some handlers turn errors into an answer themselves, while others let them reach
 * the wrapper that registered the channel.
 */
import { FailureError, refusalOf } from '#node/failure';
import { exists } from '#node/paths';
import { isServerNameDuplicate, normalizeServerName } from '#shared/rules/server-names';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerChange } from '#shared/types/server-record';
import { handle, handlePlain } from '../../../channels';
import type { ServerListBackups } from './list-backups';
import type { ServerRelocation } from './relocation';
import type { ServerRemoval } from './removal';
import { changeFromWindow, serverFromRow } from './rows';
import { type ServerRuntime, watchServerFiles } from './runtime';
import type { ServerList, Servers, StoredServers } from './server-list';

interface Operations {
  readonly list: ServerList;
  readonly runtime: ServerRuntime;
  readonly removal: ServerRemoval;
  readonly relocation: ServerRelocation;
  readonly backups: ServerListBackups;
}

/** The normalized name. Throws if it is empty or used by another server. */
function freeName(name: unknown, servers: StoredServers, serverId: string): string {
  // The name comes from the window, so it may be of any type. Whatever is not a string ends up as
  // an empty name and is refused.
  const normalized = typeof name === 'string' ? normalizeServerName(name) : '';
  if (!normalized) throw new FailureError('serverNameMissing');
  // The server's own id is passed along so that it can keep its name or change only the case, as
  // from 'Alpha' to 'ALPHA'.
  if (isServerNameDuplicate(normalized, servers, serverId)) throw new FailureError('serverNameTaken');
  return normalized;
}

export function registerServerListChannels(operations: Operations): void {
  const { list, runtime, removal, relocation, backups } = operations;
  // The name is checked inside `list.change`, against the same list that is then changed. With a
  // check beforehand, two renames in quick succession could both find the name free.
  const edit = (serverId: string, change: ServerChange): Promise<Servers> =>
    list.change((servers) => {
      // Without a `name` key the name is neither checked nor touched. With one, the normalized
      // name is spread last and replaces the raw one: '  My   server ' is stored as 'My-server'.
      const named = 'name' in change ? { name: freeName(change.name, servers, serverId) } : {};
      return servers.map((server) => (server.id === serverId ? { ...server, ...change, ...named } : server));
    });

  handle(IPC_CHANNELS.ADD_SERVER, async (_event, given) => {
    const server = serverFromRow(given);
    if (!server) throw new Error('A server needs an id and a name');
    const servers = await list.upsert(server);
    watchServerFiles(server.id, runtime);
    return servers;
  });
  handle(IPC_CHANNELS.RENAME_SERVER, async (_event, { serverId, newName }) => {
    try {
      return await edit(serverId, { name: newName });
    } catch (error) {
      return refusalOf(error);
    }
  });
  handle(IPC_CHANNELS.UPDATE_SERVER, async (_event, { serverId, updates }) => {
    try {
      const change = changeFromWindow({ ...updates });
      const servers = await edit(serverId, change);
      // An unknown id changes nothing in the list and finds no server here, so the settings are
      // not synced and the answer is still a success.
      const server = servers.find(({ id }) => id === serverId);
      // Runs after the list was saved. If it fails, the answer is a refusal although the change
      // stays in the list.
      if (server) await runtime.syncSettings(server, change);
      return { success: true, servers };
    } catch (error) {
      // The window gets the current list along with the refusal, so it can show what is really
      // stored. If even reading fails, the list is empty.
      return { ...refusalOf(error), servers: await list.read().catch(() => []) };
    }
  });
  handlePlain(IPC_CHANNELS.GET_SERVER_PATH, async (_event, serverId) => {
    const serverPath = (await list.find(serverId))?.serverPath;
    if (!serverPath) throw new Error('Server not found');
    return { serverPath };
  });

  handle(IPC_CHANNELS.UPDATE_SERVER_PATH, (_event, { serverId, newPath }) =>
    relocation.moveServer(serverId, newPath),
  );
  handle(IPC_CHANNELS.UPDATE_BACKUP_PATH, (_event, { serverId, newBackupPath }) =>
    relocation.moveBackups(serverId, newBackupPath),
  );
  handle(IPC_CHANNELS.COPY_SERVER, (_event, { serverId }) => relocation.copyServer(serverId));
  handle(IPC_CHANNELS.REMOVE_SERVER, (_event, serverId) => removal.removeServer(serverId));
  handle(IPC_CHANNELS.DELETE_SERVER_BY_PATH, (_event, path) => removal.deleteFolder(path));
  handle(IPC_CHANNELS.CHECK_PATH_EXISTS, async (_event, path) =>
    typeof path === 'string'
      ? { exists: await exists(path) }
      : { exists: false, error: 'Failed to check path' },
  );

  handle(IPC_CHANNELS.CHECK_FOR_BACKUP_FILES, () => backups.checkForBackupFiles());
  handle(IPC_CHANNELS.GET_AVAILABLE_BACKUPS, () => backups.getAvailableBackups());
  handle(IPC_CHANNELS.PREVIEW_BACKUP_CONTENT, (_event, path) => backups.previewBackupContent(path));
  // Only the path is passed, so the success message uses the default name 'backup' instead of the
  // file name.
  handle(IPC_CHANNELS.RECOVER_FROM_SPECIFIC_BACKUP, (_event, path) =>
    backups.recoverFromSpecificBackup(path),
  );
  handle(IPC_CHANNELS.RECOVER_SERVERS_FROM_BACKUP, () => backups.recoverFromBackup());
}
