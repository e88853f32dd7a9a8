import { readFile, stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { exists } from '#node/places';
import type { ServerListBackup, ServerListBackupAnswer } from '#shared/types/contract/servers/list';
import { BACKUP_NAMES } from './list-file';
import { serverFromRow } from './rows';
import { followFiles, type ServerRuntime } from './runtime';
import { type ServerList, type StoredServers, withDerivedServerFields } from './server-list';

interface Content {
  /** How many entries there are; nothing when the file holds no list. */
  readonly total: number | undefined;
  /** Those whose folder still exists. */
  readonly servers: StoredServers;
}

async function contentOf(path: string): Promise<Content> {
  const entries: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!Array.isArray(entries)) return { total: undefined, servers: [] };
  const found = await Promise.all(
    entries.map(async (entry) => {
      const server = serverFromRow(entry);
      return server?.serverPath && (await exists(server.serverPath)) ? server : [];
    }),
  );
  return { total: entries.length, servers: found.flat() };
}

function problemWith({ total, servers }: Content): string | undefined {
  if (total === undefined) return 'Backup file contains invalid data';
  if (total === 0) return 'Backup file is empty';
  return servers.length === 0 ? 'No servers found with valid paths' : undefined;
}

function leftOut({ total = 0, servers }: Content): string {
  const count = total - servers.length;
  return count > 0 ? ` (${count} servers with missing paths filtered out)` : '';
}

/** The copies that the list keeps of itself, for a user who misses servers. */
export class ServerListBackups {
  readonly #paths: readonly string[];

  constructor(
    private readonly list: ServerList,
    private readonly runtime: ServerRuntime,
  ) {
    this.#paths = BACKUP_NAMES.map((name) => join(list.userDataDir, name));
  }

  async getAvailableBackups(): Promise<readonly ServerListBackup[]> {
    const backups: ServerListBackup[] = [];
    for (const path of this.#paths) {
      const name = basename(path);
      try {
        if (!(await exists(path))) continue;
        const { total, servers } = await contentOf(path);
        if (!total) continue;
        const lastModified = (await stat(path)).mtime.toISOString();
        const serverCount = servers.length;
        backups.push({ name, path, serverCount, lastModified, isValid: serverCount > 0 });
      } catch (error) {
        console.warn(`Failed to read backup ${name}:`, messageOf(error));
      }
    }
    return backups;
  }

  async checkForBackupFiles() {
    const backupCount = (await this.getAvailableBackups()).filter(({ isValid }) => isValid).length;
    return { hasBackups: backupCount > 0, backupCount };
  }

  previewBackupContent(path: string): Promise<ServerListBackupAnswer> {
    return this.#use(path, 'Preview failed', async (content) => ({
      servers: await Promise.all(content.servers.map(withDerivedServerFields)),
      message: `Preview loaded: ${content.servers.length} servers${leftOut(content)}`,
    }));
  }

  /** Puts a copy in the place of the list, which then is the older one of the two copies. */
  recoverFromSpecificBackup(path: string): Promise<ServerListBackupAnswer> {
    return this.#use(path, 'Recovery failed', async (content) => {
      const servers = await this.list.change(() => content.servers);
      for (const { id } of servers) followFiles(id, this.runtime);
      return { servers, message: `Recovered ${servers.length} servers from backup${leftOut(content)}` };
    });
  }

  /** The same with the newest copy that can be used. */
  async recoverFromBackup(): Promise<{ readonly success: boolean; readonly message: string }> {
    for (const { name, path, isValid } of await this.getAvailableBackups()) {
      if (!isValid) continue;
      const { success, message } = await this.recoverFromSpecificBackup(path);
      if (success) return { success, message: message.replace('from backup', `from ${name}`) };
      console.warn(`Failed to restore from ${name}:`, message);
    }
    return { success: false, message: 'No valid backup files found' };
  }

  async #use(
    path: string,
    failure: string,
    use: (content: Content) => Promise<Omit<ServerListBackupAnswer & { success: true }, 'success'>>,
  ): Promise<ServerListBackupAnswer> {
    try {
      // Another file of the user is no copy of the list, whatever it holds.
      if (!this.#paths.includes(resolve(path)) || !(await exists(path))) {
        return { success: false, message: 'Backup file not found' };
      }
      const content = await contentOf(path);
      const problem = problemWith(content);
      return problem ? { success: false, message: problem } : { success: true, ...(await use(content)) };
    } catch (error) {
      return { success: false, message: `${failure}: ${messageOf(error)}` };
    }
  }
}
