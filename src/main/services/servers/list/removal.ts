import { isAbsolute } from 'node:path';
import { abortableSleep, TimeoutError } from '#node/cancellation';
import { isDiskFull, messageOf } from '#node/errors';
import { FailureError, plainAnswer } from '#node/failure';
import { inAnsweringFolder } from '#node/folders/answering';
import { type FolderJournal, removeFolder } from '#node/folders/journal';
import { endGameIn } from '#node/game-process';
import { checkWorldsAreFree, heldWorldIn } from '#node/held-worlds';
import { exists } from '#node/places';
import type { RemovalAnswer } from '#shared/types/contract/servers/list';
import type { StoredServer } from '#shared/types/server-record';
import { checkFolderIsOwn, isSameFolder } from './folders';
import { storeInFreedRoom } from './full-disk';
import { hasGame, holdingFolder, type ServerRuntime } from './runtime';
import type { ServerList } from './server-list';

/** Windows keeps the files of an ended program for a moment. */
const LET_GO_MS = 1500;
const LET_GO_UNLISTED_MS = 500;

const log = (what: string, error: unknown) => console.error(`[ServerList] ${what}:`, messageOf(error));

/** Nothing is deleted under a running game: it would keep its port, and write its world again. */
async function stopForGood(server: StoredServer, runtime: ServerRuntime): Promise<void> {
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
    await runtime.endServiceOfFolder(server.serverPath).catch((error) => log(server.name, error));
  }
  if (server.serverPath && !runs()) {
    await endGameIn(server.serverPath).catch((error) => log(server.name, error)); // one that nobody here has started
    // It may have been found meanwhile by those who end such games, and what follows its end is not over yet.
    if (runs()) await stop();
  }
  if (runs() || (await hasGame(server).catch(() => false))) {
    throw new FailureError('serverKeepsRunning', { server: server.name });
  }
  if (!server.serverPath) return;
  await checkWorldsAreFree(server.serverPath).catch((error) => {
    if (!(error instanceof TimeoutError)) throw error; // a server on a drive that is away can be removed
  });
}

/** Removes servers and their folders. A folder that cannot be deleted stays on the disk, and the answer names it. */
export class ServerRemoval {
  constructor(
    private readonly list: ServerList,
    private readonly runtime: ServerRuntime,
    private readonly journal: FolderJournal,
    /** Hears of each server that is off the list for good. */
    private readonly onRemoved: (server: StoredServer) => void = () => {},
    /** Called when the game of a server has ended and its files are still there. A failure keeps the server. */
    private readonly beforeRemoval: (server: StoredServer) => Promise<unknown> = async () => {},
  ) {}

  /** Removes a server with everything that belongs to it. */
  removeServer(serverId: string): Promise<RemovalAnswer> {
    return this.#answer(async () => {
      const server = await this.list.find(serverId);
      if (!server) {
        const cause = new FailureError('serverNotFound', { serverId });
        throw new Error(`Server with ID ${serverId} not found.`, { cause });
      }
      return holdingFolder(server, async () => {
        await this.#letGo(server);
        return this.#takeOff(server, [server.serverPath, server.backupPath]);
      });
    });
  }

  /** Removes a server by its folder, or a folder that never came onto the list. Backups stay. */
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
        return holdingFolder(server, async () => {
          await this.#letGo(server);
          await this.#endWork(path);
          return this.#takeOff(server, [path]);
        });
      }
      await abortableSleep(LET_GO_UNLISTED_MS);
      await this.#endWork(path);
      return (await heldWorldIn(path)) ? [path] : this.#delete(path);
    });
  }

  #answer(remove: () => Promise<readonly string[]>): Promise<RemovalAnswer> {
    return plainAnswer(async () => {
      const leftFolders = await remove();
      return leftFolders.length > 0 ? { leftFolders } : {};
    });
  }

  /** Neither its game nor anybody here has a file of the server open any more. */
  async #letGo(server: StoredServer): Promise<void> {
    await stopForGood(server, this.runtime);
    await this.beforeRemoval(server);
    await this.runtime.stopWatchersAsync(server.id);
    await abortableSleep(LET_GO_MS);
  }

  /**
   * Takes a server off the list, then deletes its folders, and returns those that are still there. Whatever cuts this
   * short, the server is listed and whole, or gone with all that it had once the application has started again.
   */
  async #takeOff(server: StoredServer, folders: readonly (string | undefined)[]): Promise<readonly string[]> {
    const { id: serverId } = server;
    const own: string[] = [];
    const left: string[] = [];
    for (const folder of folders) {
      if (!folder) continue;
      try {
        if (!(await inAnsweringFolder(folder, () => exists(folder)))) continue;
        await checkFolderIsOwn(folder, this.list, serverId);
        own.push(folder);
      } catch (error) {
        log(`${folder} is not deleted`, error);
        left.push(folder);
      }
    }
    const store = async () => {
      for (const folder of own) await this.journal.giveUp(folder);
      await this.list.change((servers) => servers.filter(({ id }) => id !== serverId));
    };
    try {
      await store().catch((error) => this.#storeOnFullDisk(error, serverId, own, store));
    } catch (error) {
      for (const folder of own) await this.journal.finish(folder).catch((kept) => log(folder, kept));
      throw error;
    }
    this.onRemoved(server);
    for (const folder of own) {
      const rest = await this.#delete(folder);
      // The player is told, and decides what becomes of it.
      if (rest.length > 0) await this.journal.finish(folder).catch((error) => log(folder, error));
      left.push(...rest);
    }
    return left;
  }

  /** A full disk has no room for the shorter list either, before something of the server is gone. */
  async #storeOnFullDisk(
    error: unknown,
    serverId: string,
    own: readonly string[],
    store: () => Promise<void>,
  ): Promise<void> {
    if (!isDiskFull(error)) throw error;
    const outcome = await storeInFreedRoom(own, this.list.userDataDir, store);
    if (outcome === 'nothing deleted') throw error;
    if (outcome === 'stored') return;
    const server = (await this.list.find(serverId))?.name ?? serverId;
    throw new FailureError('serverHalfRemoved', { server }, { cause: error });
  }

  async #endWork(folder: string): Promise<void> {
    if (!(await exists(folder))) return;
    await this.runtime.endServiceOfFolder(folder).catch((error) => log(folder, error));
    await endGameIn(folder);
  }

  /** Returns the folder when it is still there. */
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
