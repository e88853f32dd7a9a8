import { isAbsolute } from 'node:path';
import { abortableSleep, TimeoutError } from '#node/cancellation';
import { isDiskFull, messageOf } from '#node/errors';
import { FailureError, toPlainResult } from '#node/failure';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { type FolderJournal, removeFolder } from '#node/folders/journal';
import { endGameIn } from '#node/game-process';
import { checkWorldsAreFree, openWorldIn } from '#node/open-worlds';
import { exists } from '#node/paths';
import type { RemovalAnswer } from '#shared/types/contract/servers/list';
import type { StoredServer } from '#shared/types/server-record';
import { checkFolderIsOwn, isSameFolder } from './folders';
import { storeAfterFreeingSpace } from './full-disk';
import { checkHoldsNoOtherWorld } from './outer-world';
import { hasGame, type ServerRuntime, withFolderLock } from './runtime';
import type { ServerList } from './server-list';

/** Windows keeps files of an ended process locked for a moment. */
const FILE_RELEASE_MS = 1500;
/** The same for the folder of an unfinished server. */
const FILE_RELEASE_UNLISTED_MS = 500;

const log = (what: string, error: unknown) => console.error(`[ServerList] ${what}:`, messageOf(error));

/**
 * Stops the server before its files are deleted, because a running game would keep its port and write its world again.
 */
async function stopServerCompletely(server: StoredServer, runtime: ServerRuntime): Promise<void> {
  const runs = () => runtime.isServerActive(server.id);
  const stop = async () => {
    try {
      const stopped = await runtime.stopExistingServer(server.id, { waitForFullState: true });
      if (!stopped.success) throw new Error(stopped.error);
    } catch (error) {
      log(`${server.name} was not stopped`, error);
    }
  };
  for (let attempt = 0; attempt < 2 && runs(); attempt++) await stop();
  if (runs() && server.serverPath) {
    await runtime
      .endServiceOfFolder(server.serverPath)
      .catch((error) => log(`The control service of ${server.name} was not stopped`, error));
  }
  if (server.serverPath && !runs()) {
    // The user may have started a game outside the application.
    await endGameIn(server.serverPath).catch((error) =>
      log(`A game in the folder of ${server.name} was not stopped`, error),
    );
    // The search for leftover games may have found this one, and its cleanup may still be running.
    if (runs()) await stop();
  }
  if (runs() || (await hasGame(server).catch(() => false))) {
    throw new FailureError('serverKeepsRunning', { server: server.name });
  }
  if (!server.serverPath) return;
  await checkWorldsAreFree(server.serverPath).catch((error) => {
    if (!(error instanceof TimeoutError)) throw error; // a server on an unavailable drive can still be removed
  });
}

/** Removes servers and their folders. The result names folders that could not be deleted. */
export class ServerRemoval {
  constructor(
    private readonly list: ServerList,
    private readonly runtime: ServerRuntime,
    private readonly journal: FolderJournal,
    /** Called for each server that was removed from the list. */
    private readonly onRemoved: (server: StoredServer) => void = () => {},
    /** Called after the game has ended and before files are deleted. A failure keeps the server. */
    private readonly beforeRemoval: (server: StoredServer) => Promise<unknown> = async () => {},
  ) {}

  /** Removes a server with its folder and its backups. Names earlier backup folders, which stay. */
  removeServer(serverId: string): Promise<RemovalAnswer> {
    return this.#answer(async () => {
      const server = await this.list.find(serverId);
      if (!server) {
        const cause = new FailureError('serverNotFound', { serverId });
        throw new Error(`Server with ID ${serverId} not found.`, { cause });
      }
      return withFolderLock(server, async () => {
        await this.#releaseFiles(server);
        const { serverPath, backupPath, leftBackupPaths = [] } = server;
        const left = await this.#removeFromList(server, [serverPath, backupPath]);
        const states = await Promise.all(leftBackupPaths.map((folder) => folderState(folder)));
        return [...left, ...leftBackupPaths.filter((_, index) => states[index] !== 'deleted')];
      });
    });
  }

  /** Removes a server by its folder, or the folder of an unfinished server. Backups stay. */
  deleteFolder(path: string): Promise<RemovalAnswer> {
    return this.#answer(async () => {
      if (typeof path !== 'string' || !isAbsolute(path)) throw new Error('Path must be absolute');
      const servers = await this.list.stored();
      const matches = await Promise.all(
        servers.map(async ({ serverPath }) => serverPath !== undefined && isSameFolder(serverPath, path)),
      );
      const server = servers[matches.indexOf(true)];
      await checkFolderIsOwn(path, this.list, server?.id);
      if (server) {
        return withFolderLock(server, async () => {
          await this.#releaseFiles(server);
          await this.#stopProcesses(path);
          return this.#removeFromList(server, [path]);
        });
      }
      await abortableSleep(FILE_RELEASE_UNLISTED_MS);
      await this.#stopProcesses(path);
      return (await openWorldIn(path)) ? [path] : this.#delete(path);
    });
  }

  #answer(remove: () => Promise<readonly string[]>): Promise<RemovalAnswer> {
    return toPlainResult(async () => {
      const leftFolders = await remove();
      return leftFolders.length > 0 ? { leftFolders } : {};
    });
  }

  /** Stops the game and closes all files of the server, which Windows could not delete otherwise. */
  async #releaseFiles(server: StoredServer): Promise<void> {
    await stopServerCompletely(server, this.runtime);
    await this.beforeRemoval(server);
    await this.runtime.stopWatchersAsync(server.id);
    await abortableSleep(FILE_RELEASE_MS);
  }

  /**
   * Removes a server from the list, then deletes its folders, and returns those that could not be deleted. After an
   * interruption, either the server is complete, or the next start of the application deletes the rest.
   */
  async #removeFromList(
    server: StoredServer,
    folders: readonly (string | undefined)[],
  ): Promise<readonly string[]> {
    const { id: serverId } = server;
    const own: string[] = [];
    const left: string[] = [];
    for (const folder of folders) {
      if (!folder) continue;
      try {
        if ((await folderState(folder)) === 'deleted') continue;
        await checkFolderExists(folder); // on a disconnected drive, all of its files are still there
        await checkFolderIsOwn(folder, this.list, serverId);
        await checkHoldsNoOtherWorld(folder, await this.list.others(serverId));
        own.push(folder);
      } catch (error) {
        log(`${folder} is not deleted`, error);
        left.push(folder);
      }
    }
    const store = async () => {
      for (const folder of own) await this.journal.markForRemoval(folder);
      await this.list.change((servers) => servers.filter(({ id }) => id !== serverId));
    };
    try {
      await store().catch((error) => this.#storeOnFullDisk(error, serverId, own, store));
    } catch (error) {
      for (const folder of own) await this.#unmark(folder);
      throw error;
    }
    this.onRemoved(server);
    for (const folder of own) {
      const rest = await this.#delete(folder);
      // The user is told about this folder, so the next start must not delete it.
      if (rest.length > 0) await this.#unmark(folder);
      left.push(...rest);
    }
    return left;
  }

  /** Unmarks a folder, so that the next start of the application does not delete it. */
  #unmark(folder: string): Promise<void> {
    return this.journal.finish(folder).catch((error) => log(`${folder} is still marked for deletion`, error));
  }

  /** On a full disk, the changed list can be saved only after some files of the server are deleted. */
  async #storeOnFullDisk(
    error: unknown,
    serverId: string,
    own: readonly string[],
    store: () => Promise<void>,
  ): Promise<void> {
    if (!isDiskFull(error)) throw error;
    const outcome = await storeAfterFreeingSpace(own, this.list.userDataDir, store);
    if (outcome === 'nothing deleted') throw error;
    if (outcome === 'stored') return;
    const server = (await this.list.find(serverId))?.name ?? serverId;
    throw new FailureError('serverHalfRemoved', { server }, { cause: error });
  }

  async #stopProcesses(folder: string): Promise<void> {
    if (!(await exists(folder))) return;
    await this.runtime
      .endServiceOfFolder(folder)
      .catch((error) => log(`The control service in ${folder} was not stopped`, error));
    await endGameIn(folder);
  }

  /** Returns the folder if it could not be deleted. */
  async #delete(folder: string): Promise<readonly string[]> {
    try {
      await removeFolder(folder);
      await this.journal.forget(folder);
      return [];
    } catch (error) {
      log(`${folder} was not deleted`, error);
      return [folder];
    }
  }
}
