import { resolve } from 'node:path';
import { FailureError } from '#node/failure';
import { Listeners } from '#node/listeners';
import { reserveFolders } from '#node/paths';
import { editionOf } from '#shared/rules/server-kinds';
import type { RemovalAnswer } from '#shared/types/contract/servers/list';
import type { ServerRecord, StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { broadcastServerListUpdated } from '../../app/broadcast';
import { safeUpdateTrayMenu } from '../../app/tray';
import { folderJournal } from '../folders';
import { findServerWithBackupsIn as findInList } from './folders';
import { registerServerListChannels } from './handlers';
import { ServerListBackups } from './list-backups';
import { ServerRelocation } from './relocation';
import { ServerRemoval } from './removal';
import { finishInterruptedRestores as settleRestoresOf } from './restores';
import type { ServerRuntime } from './runtime';
import { folderOf, ServerList, type Servers } from './server-list';
import type { TunnelLookup } from './server-url';

export { registerServerDirectoryHandler } from './folder-handlers';
export { checkWorldIsConnected } from './outer-world';
export {
  forgetRestoreState,
  markRestored,
  saveRestoreState,
  sendRestoreStates,
} from './restore-states';
export {
  checkFolderNotLocked,
  checkFolderTakesChanges,
  checkGetsNoContent,
  checkServerFolder,
  inFolderWorkQueue,
  isBackupUnderWay,
  isFolderWorkUnderWay,
  isGettingContent,
  isServerFolderLocked,
  pauseBackups,
  type ServerRuntime,
  setFolderWorkQueue,
  untilFolderWorkEnds,
  withFolderBackupLock,
  withFolderLock,
  withIdleFolderLock,
  withInstallation,
} from './runtime';
export type { TunnelAddress, TunnelLookup } from './server-url';

const list = new ServerList(application.userDataDir);
list.onChange((servers) => {
  broadcastServerListUpdated(servers);
  safeUpdateTrayMenu();
});
// Writing a file for a server must not create its missing folder.
reserveFolders((folder) =>
  list.snapshot.some(({ serverPath }) => serverPath !== undefined && resolve(serverPath) === folder),
);

const removed = new Listeners<[StoredServer]>('Removed servers');

/** Calls the listener for each removed server. The returned function unsubscribes. */
export const onServerRemoved = (listener: (server: StoredServer) => unknown): (() => void) =>
  removed.add(listener);

let registeredRemoval: ServerRemoval | undefined;
let registeredRuntime: ServerRuntime | undefined;

const removalCallbacks: ((server: StoredServer) => Promise<unknown>)[] = [];

/** Adds work to do after a removed server has stopped and before its files are deleted. A failure keeps the server. */
export const beforeServerRemoved = (work: (server: StoredServer) => Promise<unknown>): void =>
  void removalCallbacks.push(work);

export function registerServerListHandlers(runtime: ServerRuntime): void {
  const removal = new ServerRemoval(
    list,
    runtime,
    folderJournal,
    (server) => removed.tell(server),
    async (server) => {
      for (const work of removalCallbacks) await work(server);
    },
  );
  const relocation = new ServerRelocation(list, runtime, folderJournal);
  const backups = new ServerListBackups(list, runtime);
  registerServerListChannels({ list, runtime, removal, relocation, backups });
  registeredRemoval = removal;
  registeredRuntime = runtime;
}

function removal(): ServerRemoval {
  if (!registeredRemoval)
    throw new Error('registerServerListHandlers must be called before a server is removed');
  return registeredRemoval;
}

/**
 * All servers, or an empty list if the file cannot be read. Callers that delete data of missing servers must check
 * `isServerListComplete` first.
 */
export const readServerList = (): Promise<Servers> => list.read().catch(() => []);

/** Sends the list to a new window. If the list cannot be read yet, the window receives it later as a change. */
export const sendServerList = async (): Promise<void> => broadcastServerListUpdated(await list.read());

/** Completes or undoes interrupted restores. */
export const finishInterruptedRestores = (): Promise<void> => settleRestoresOf(list, registeredRuntime);

/** False until the list was read, and after a damaged list could not be recovered. */
export const isServerListComplete = (): boolean => list.isComplete;

/** The servers in memory, for synchronous callers; empty before the first read. */
export const getServerListSnapshot = (): readonly StoredServer[] => list.snapshot;

/** Undefined for an unknown id. Throws if the list cannot be read. */
export const getServerRecord = (serverId: string): Promise<ServerRecord | undefined> => list.find(serverId);

/** Like `getServerRecord`, but throws for an unknown id. */
export async function findServer(serverId: string): Promise<ServerRecord> {
  const server = await list.find(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  return server;
}

/** The folder of a server. Throws for an unknown id or a server without a folder. */
export async function getServersPath(serverId: string): Promise<string> {
  return folderOf((await list.find(serverId)) ?? { id: serverId });
}

/** Finds another server that has its backups in the same folder. */
export const findServerWithBackupsIn = (
  folder: string,
  serverId: string,
): Promise<StoredServer | undefined> => findInList(folder, list, serverId);

/** Uses only the list in memory, so the result is false before the first read. */
export const isBedrockServerId = (serverId: string): boolean =>
  list.snapshot.some(({ id, serverType }) => id === serverId && editionOf(serverType) === 'bedrock');

/** These functions run one after another on the current list, and return the whole changed list. */
export const updateServerInList: ServerList['update'] = (serverId, change) => list.update(serverId, change);
export const upsertServerInList: ServerList['upsert'] = (server) => list.upsert(server);
export const changeServerList: ServerList['change'] = (change) => list.change(change);

export const onServerListChange: ServerList['onChange'] = (listener) => list.onChange(listener);

/** "Main" in these names means the host, as opposed to the window, which uses channels instead. */
export const removeServerByIdMain = (serverId: string): Promise<RemovalAnswer> =>
  removal().removeServer(serverId);
export const deleteServerByPathMain = (path: string): Promise<RemovalAnswer> => removal().deleteFolder(path);

/** Sets the function that looks up tunnels for the public addresses; `refreshServerUrls` updates the addresses. */
export const followTunnels = (getTunnelInfo: TunnelLookup): void => list.followTunnels(getTunnelInfo);
export async function refreshServerUrls(): Promise<void> {
  await list.change((servers) => servers);
}

/** Removes a deleted tunnel from all servers. */
export async function updateServersForDeletedTunnel(tunnelId: string): Promise<void> {
  const isLinked = ({ tunnels }: StoredServer) =>
    tunnels?.some((link) => link.tunnelId === tunnelId) ?? false;
  if (!(await list.read()).some(isLinked)) return;
  await list.change((servers) =>
    servers.map((server) =>
      isLinked(server)
        ? { ...server, tunnels: server.tunnels?.filter((link) => link.tunnelId !== tunnelId) }
        : server,
    ),
  );
}
