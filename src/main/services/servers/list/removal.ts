import { rm } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { exists } from '#node/places';
import type { RemovalAnswer } from '#shared/types/contract/servers/list';
import type { StoredServer } from '#shared/types/server-record';
import { checkFolderIsOwn, isSameFolder } from './folders';
import { holdingFolder, type ServerRuntime } from './runtime';
import type { ServerList } from './server-list';

/** Windows keeps the files of an ended program for a moment. */
const LET_GO_MS = 1500;
const LET_GO_UNLISTED_MS = 500;

const log = (what: string, error: unknown) => console.error(`[ServerList] ${what}:`, messageOf(error));

/** Nothing is deleted under a running game: it would keep its port, and write its world again. */
async function stopForGood(server: StoredServer, runtime: ServerRuntime): Promise<void> {
  const runs = () => runtime.isServerActive(server.id);
  for (let attempt = 0; attempt < 2 && runs(); attempt++) {
    try {
      const stopped = await runtime.stopExistingServer(server.id, { waitForFullState: true });
      if (!stopped.success) throw new Error(stopped.error);
    } catch (error) {
      log(`${server.name} was not stopped`, error);
    }
  }
  if (runs() && server.serverPath) {
    await runtime.endServiceOfFolder(server.serverPath).catch((error) => log(server.name, error));
  }
  if (runs()) throw new Error(`${server.name} is still running and cannot be stopped`);
}

/** Removes servers and their folders. A folder that cannot be deleted stays on the disk, and the answer names it. */
export class ServerRemoval {
  constructor(
    private readonly list: ServerList,
    private readonly runtime: ServerRuntime,
  ) {}

  /** Removes a server with everything that belongs to it. */
  removeServer(serverId: string): Promise<RemovalAnswer> {
    return this.#answer(async () => {
      const server = await this.list.find(serverId);
      if (!server) throw new Error(`Server with ID ${serverId} not found.`);
      return holdingFolder(server, async () => {
        await this.#letGo(server);
        const left = [
          ...(await this.#delete(server.serverPath, serverId)),
          ...(await this.#delete(server.backupPath, serverId)),
        ];
        await this.#takeOff(serverId);
        return left;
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
          await this.#takeOff(server.id);
          return this.#endAndDelete(path, server.id);
        });
      }
      await abortableSleep(LET_GO_UNLISTED_MS);
      return this.#endAndDelete(path);
    });
  }

  async #answer(remove: () => Promise<readonly string[]>): Promise<RemovalAnswer> {
    try {
      const leftFolders = await remove();
      return leftFolders.length > 0 ? { success: true, leftFolders } : { success: true };
    } catch (error) {
      return { success: false, error: messageOf(error) };
    }
  }

  /** Neither its game nor anybody here has a file of the server open any more. */
  async #letGo(server: StoredServer): Promise<void> {
    await stopForGood(server, this.runtime);
    await this.runtime.stopWatchersAsync(server.id);
    await abortableSleep(LET_GO_MS);
  }

  async #takeOff(serverId: string): Promise<void> {
    await this.list.change((servers) => servers.filter(({ id }) => id !== serverId));
  }

  async #endAndDelete(folder: string, serverId?: string): Promise<readonly string[]> {
    if (await exists(folder))
      await this.runtime.endServiceOfFolder(folder).catch((error) => log(folder, error));
    return this.#delete(folder, serverId);
  }

  /** Answers the folder when it is still there. */
  async #delete(folder: string | undefined, serverId?: string): Promise<readonly string[]> {
    if (!folder || !(await exists(folder))) return [];
    try {
      await checkFolderIsOwn(folder, this.list, serverId);
      await rm(resolve(folder), { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
      return [];
    } catch (error) {
      log(`${folder} was not deleted`, error);
      return [folder];
    }
  }
}
