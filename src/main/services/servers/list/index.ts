import { resolve } from 'node:path';
import { FailureError } from '#node/failure';
import { Listeners } from '#node/listeners';
import { reserveFolders } from '#node/places';
import type { RemovalAnswer } from '#shared/types/contract/servers/list';
import type { ServerRecord, StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { broadcastServerListUpdated } from '../../app/broadcast';
import { safeUpdateTrayMenu } from '../../app/tray';
import { folderJournal } from '../folders';
import { registerServerListChannels } from './handlers';
import { ServerListBackups } from './list-backups';
import { ServerRelocation } from './relocation';
import { ServerRemoval } from './removal';
import { settleRestores as settleRestoresOf } from './restores';
import type { ServerRuntime } from './runtime';
import { folderOf, ServerList, type Servers } from './server-list';
import type { TunnelLookup } from './server-url';

export { registerServerDirectoryHandler } from './folder-handlers';
export {
  backingUpFolder,
  checkFolderNotHeld,
  checkFolderTakesChanges,
  holdingFolder,
  holdingIdleFolder,
  inFolderOrder,
  isBackupUnderWay,
  isServerFolderHeld,
  orderFolderWork,
  type ServerRuntime,
} from './runtime';
export type { TunnelAddress, TunnelLookup } from './server-url';

const list = new ServerList(application.userDataDir);
list.onChange((servers) => {
  broadcastServerListUpdated(servers);
  safeUpdateTrayMenu();
});
reserveFolders((folder) =>
  list.snapshot.some(({ serverPath }) => serverPath !== undefined && resolve(serverPath) === folder),
);

const removed = new Listeners<[StoredServer]>('Removed servers');

/** Hears of each server that the user has removed, when it is off the list. The returned function ends it. */
export const onServerRemoved = (listener: (server: StoredServer) => unknown): (() => void) =>
  removed.add(listener);

let registeredRemoval: ServerRemoval | undefined;

const farewells: ((server: StoredServer) => Promise<unknown>)[] = [];

/** Adds what is done before the files of a server are deleted, once its game has ended. A failure keeps the server. */
export const beforeServerRemoved = (work: (server: StoredServer) => Promise<unknown>): void =>
  void farewells.push(work);

export function registerServerListHandlers(runtime: ServerRuntime): void {
  const removal = new ServerRemoval(
    list,
    runtime,
    folderJournal,
    (server) => removed.tell(server),
    async (server) => {
      for (const work of farewells) await work(server);
    },
  );
  const relocation = new ServerRelocation(list, runtime, folderJournal);
  const backups = new ServerListBackups(list, runtime);
  registerServerListChannels({ list, runtime, removal, relocation, backups });
  registeredRemoval = removal;
}

function removal(): ServerRemoval {
  if (!registeredRemoval) throw new Error('Nothing can be removed before the server list is registered');
  return registeredRemoval;
}

/**
 * All servers; none while the list cannot be read. Whoever acts on a server that is missing (deletes what is left
 * of it, say) asks `isServerListComplete` first.
 */
export const readServerList = (): Promise<Servers> => list.read().catch(() => []);

/** Fills a new window. Fails while the list cannot be read: once it can, the window hears of it by itself. */
export const sendServerList = async (): Promise<void> => broadcastServerListUpdated(await list.read());

/** Brings back folders whose restore was cut short. */
export const settleRestores = (): Promise<void> => settleRestoresOf(list);

/** Whether the list is known to hold every server there is. */
export const isServerListComplete = (): boolean => list.isComplete;

/** What is known at this moment, for those who cannot wait. */
export const getServerListSnapshot = (): readonly StoredServer[] => list.snapshot;

/** Nothing when there is no such server. Fails while the list cannot be read. */
export const getServerRecord = (serverId: string): Promise<ServerRecord | undefined> => list.find(serverId);

/** The same for those who cannot do without it: fails when there is no such server. */
export async function findServer(serverId: string): Promise<ServerRecord> {
  const server = await list.find(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  return server;
}

/** The folder of a server. Fails when there is no such server, or none that has a folder. */
export async function getServersPath(serverId: string): Promise<string> {
  return folderOf((await list.find(serverId)) ?? { id: serverId });
}

/** Never reads the disk: false before somebody else has read the list. */
export const isBedrockServerId = (serverId: string): boolean =>
  list.snapshot.some(({ id, serverType }) => id === serverId && serverType === 'bedrock');

/** Changes one server, as it stands when the change has its turn. All of these answer the whole list. */
export const updateServerInList: ServerList['update'] = (serverId, change) => list.update(serverId, change);
export const upsertServerInList: ServerList['upsert'] = (server) => list.upsert(server);
export const changeServerList: ServerList['change'] = (change) => list.change(change);

export const onServerListChange: ServerList['onChange'] = (listener) => list.onChange(listener);

export const removeServerByIdMain = (serverId: string): Promise<RemovalAnswer> =>
  removal().removeServer(serverId);
export const deleteServerByPathMain = (path: string): Promise<RemovalAnswer> => removal().deleteFolder(path);

/** Public addresses follow the tunnels from now on; `refreshServerUrls` brings them up to date. */
export const followTunnels = (getTunnelInfo: TunnelLookup): void => list.followTunnels(getTunnelInfo);
export async function refreshServerUrls(): Promise<void> {
  await list.change((servers) => servers);
}

/** No server links a tunnel that is gone. */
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
