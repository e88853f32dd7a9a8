import { constants } from 'node:fs';
import { cp, mkdir, rm } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, normalize, relative, resolve } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { exists } from '#node/places';
import { createServerId, isServerNameDuplicate, toServerFolderName } from '#shared/rules/server-names';
import type { ServerRecord, StoredServer } from '#shared/types/server-record';
import { text } from '../../../texts';
import { evaluateForbiddenServerDirectory } from '../folders';
import { checkFolderIsOwn } from './folders';
import { makeWay, moveDirectorySafely } from './move-directory';
import { followFiles, holdingFolder, holdingIdleFolder, type ServerRuntime } from './runtime';
import { folderOf, type ServerList, type Servers } from './server-list';

/** The folder that will hold one of the server's own. */
function checkedParent(path: string, kind: 'server' | 'backup'): string {
  const parent = normalize(path);
  const verdict = isAbsolute(parent)
    ? evaluateForbiddenServerDirectory(parent)
    : ({ forbidden: true, label: text('main.serverDirectory.pathMustBeAbsolute') } as const);
  if (!verdict.forbidden) return parent;
  throw new Error(
    `Invalid ${kind} location (blocked: ${verdict.label}). Choose a folder outside system, Documents, cloud-synced paths, and app install locations.`,
  );
}

/** What changes in a record with the folder of its server. */
function inFolder(
  serverPath: string,
  server: StoredServer,
): Pick<StoredServer, 'serverPath' | 'resourcePack'> {
  const { resourcePack } = server;
  const inside = resourcePack?.localPath && relative(server.serverPath ?? '', resourcePack.localPath);
  if (!inside || inside.startsWith('..') || isAbsolute(inside)) return { serverPath, resourcePack };
  return { serverPath, resourcePack: { ...resourcePack, localPath: join(serverPath, inside) } };
}

/** `name-copy`, then the same with a number, from 1. */
function* copyNames(name: string): Generator<string, never> {
  yield `${name}-copy`;
  for (let count = 1; ; count++) yield `${name}-copy_${count}`;
}

/** Makes a folder, unless something has the name already. */
async function claimed(folder: string): Promise<boolean> {
  try {
    await mkdir(folder);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Moves and copies the folders of servers. Their records follow, or everything stays where it was. */
export class ServerRelocation {
  constructor(
    private readonly list: ServerList,
    private readonly runtime: ServerRuntime,
  ) {}

  async moveServer(serverId: string, newParent: string): Promise<Servers> {
    const server = await this.#find(serverId);
    const target = join(checkedParent(newParent, 'server'), toServerFolderName(server.name));
    try {
      return await holdingIdleFolder(server, this.runtime, async () => {
        await this.runtime.stopWatchersAsync(serverId);
        try {
          return await this.#move(server, folderOf(server), target, () =>
            this.list.update(serverId, (current) => inFolder(target, current)),
          );
        } finally {
          followFiles(serverId, this.runtime);
        }
      });
    } catch (error) {
      console.error(`Error updating server path for ${serverId}: ${messageOf(error)}`);
      throw error;
    }
  }

  async moveBackups(serverId: string, newParent: string): Promise<Servers> {
    const server = await this.#find(serverId);
    const target = join(checkedParent(newParent, 'backup'), `${toServerFolderName(server.name)}-backups`);
    return holdingFolder(server, async () => {
      const store = () => this.list.update(serverId, { backupPath: target });
      const { backupPath } = server;
      if (backupPath && (await exists(backupPath))) return this.#move(server, backupPath, target, store);
      await makeWay(target); // what somebody else keeps there would be deleted with this server
      return store();
    });
  }

  async copyServer(serverId: string): Promise<ServerRecord> {
    const server = await this.list.find(serverId);
    if (!server) throw new Error(`Server ${serverId} not found`);
    return holdingIdleFolder(server, this.runtime, async () => {
      const source = resolve(folderOf(server));
      await this.#checkSource(source, serverId);
      const { folder, backupPath } = await this.#placeForCopy(source, server.backupPath);
      try {
        // Links are followed: a world that lies elsewhere must not be played by two servers.
        await cp(source, folder, {
          recursive: true,
          dereference: true,
          preserveTimestamps: true,
          mode: constants.COPYFILE_FICLONE,
        });
        return await this.#addCopy(server, { ...inFolder(folder, server), backupPath });
      } catch (error) {
        await rm(folder, { recursive: true, force: true }).catch(() => {});
        throw error;
      }
    });
  }

  async #find(serverId: string): Promise<ServerRecord> {
    const server = await this.list.find(serverId);
    if (!server) throw new Error(`Server with ID ${serverId} not found`);
    return server;
  }

  async #checkSource(folder: string, serverId: string): Promise<void> {
    if (!(await exists(folder))) throw new Error(`Source path does not exist: ${folder}`);
    await checkFolderIsOwn(folder, this.list, serverId);
  }

  async #move(
    server: StoredServer,
    from: string,
    to: string,
    store: () => Promise<Servers>,
  ): Promise<Servers> {
    await this.#checkSource(from, server.id);
    return moveDirectorySafely(from, to, store);
  }

  /** An empty folder beside the source; nothing lies yet where the backups of the copy will. */
  async #placeForCopy(source: string, backupsOfSource = source) {
    const names = copyNames(source);
    for (;;) {
      const folder = names.next().value;
      const backupPath = join(dirname(backupsOfSource), `${basename(folder)}-backups`);
      if (!(await exists(backupPath)) && (await claimed(folder))) return { folder, backupPath };
    }
  }

  async #addCopy(source: StoredServer, place: Partial<StoredServer>): Promise<ServerRecord> {
    const id = createServerId();
    await this.list.change((servers) => {
      const names = copyNames(source.name);
      let name = names.next().value;
      while (isServerNameDuplicate(name, servers)) name = names.next().value;
      // The copy never ran, and the cloud does not know it.
      const { pid, status, supabaseLocalServerId, supabaseUserId, lastUploaded, ...kept } = source;
      return [...servers, { ...kept, ...place, id, name }];
    });
    followFiles(id, this.runtime);
    return this.#find(id);
  }
}
