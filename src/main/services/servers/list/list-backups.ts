/*
 * Reads the backup copies of the server list, reports which of them are usable, and previews or
 * restores one. Preview and recovery both go through `#use`, which checks the path and the content
 * before it runs the differing step, and turns errors into an answer. Servers whose folders no
 * longer exist are dropped on reading, so they neither appear in a preview nor return to the list.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { exists } from '#node/paths';
import type { ServerListBackup, ServerListBackupAnswer } from '#shared/types/contract/servers/list';
import type { ServerRecord } from '#shared/types/server-record';
import { BACKUP_NAMES } from './list-file';
import { serverFromRow } from './rows';
import { type ServerRuntime, watchServerFiles } from './runtime';
import { type ServerList, type StoredServers, withDerivedServerFields } from './server-list';

interface Content {
  /** The number of entries; undefined if the file contains no list. */
  readonly total: number | undefined;
  /** The servers whose folders still exist. */
  readonly servers: StoredServers;
}

/**
 * Throws if the file cannot be read or is not JSON. Valid JSON that is not a list gives an
 * undefined `total` instead, so that callers can tell the two apart.
 */
async function contentOf(path: string): Promise<Content> {
  const entries: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!Array.isArray(entries)) return { total: undefined, servers: [] };
  const servers = await Promise.all(
    entries.map(async (entry) => {
      // A row that yields no server, or one without an existing folder, becomes an empty array,
      // which `flat` then removes.
      const server = serverFromRow(entry);
      return server?.serverPath && (await exists(server.serverPath)) ? server : [];
    }),
  );
  // `total` also counts the dropped rows. With three entries and one missing folder, it is 3
  // beside two servers.
  return { total: entries.length, servers: servers.flat() };
}

/**
 * The order matters: an empty list also has no servers with folders, and would otherwise be
 * reported with the wrong reason.
 */
function checkUsable({ total, servers }: Content): void {
  if (total === undefined) throw new FailureError('listBackupInvalid');
  if (total === 0) throw new FailureError('listBackupEmpty');
  if (servers.length === 0) throw new FailureError('listBackupWithoutFolders');
}

const leftOut = (count: number): string =>
  count > 0 ? ` (${count} servers with missing paths filtered out)` : '';

const refusal = (error: FailureError) =>
  ({ success: false, message: error.message, failure: error.failure }) as const;

/** Shows and restores the backup copies of the server list. */
export class ServerListBackups {
  /**
   * The only files that may be previewed or restored. Their order is also the order in which
   * recovery tries them.
   */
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
        // Skips both a file without a list (undefined) and an empty list (0).
        if (!total) continue;
        const lastModified = (await stat(path)).mtime.toISOString();
        const serverCount = servers.length;
        // A copy whose folders are all missing is still listed, but marked as not valid.
        backups.push({ name, path, serverCount, lastModified, isValid: serverCount > 0 });
      } catch (error) {
        // One damaged copy must not hide the others, so the loop goes on.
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
    // Works only on the records that were read and does not touch the stored list.
    return this.#use(path, 'listBackupNotRead', async (records, missing) => {
      const servers = await Promise.all(records.map(withDerivedServerFields));
      return { servers, message: `Preview loaded: ${servers.length} servers${leftOut(missing)}` };
    });
  }

  /** Replaces the list by a backup copy. The replaced list becomes the older backup copy. */
  recoverFromSpecificBackup(path: string, name = 'backup'): Promise<ServerListBackupAnswer> {
    return this.#use(path, 'listNotRecovered', async (records, missing) => {
      const servers = await this.list.change(() => records);
      // Restored servers may be new to this session, so watching their files starts here, as it
      // does for an added server.
      for (const { id } of servers) watchServerFiles(id, this.runtime);
      return { servers, message: `Recovered ${servers.length} servers from ${name}${leftOut(missing)}` };
    });
  }

  /** Restores the newest usable backup copy. */
  async recoverFromBackup(): Promise<ServerListBackupAnswer> {
    for (const { name, path, isValid } of await this.getAvailableBackups()) {
      if (!isValid) continue;
      // A copy can still fail here, for example if it changed after it was listed. In that case
      // the next one is tried.
      const answer = await this.recoverFromSpecificBackup(path, name);
      if (answer.success) return answer;
      console.warn(`Failed to restore from ${name}:`, answer.message);
    }
    return refusal(new FailureError('listBackupsMissing'));
  }

  /**
   * Runs `use` only with a checked copy that has at least one server. Does not reject: errors from
   * reading or from `use` become a refusal, with `failure` as the code for those that have none of
   * their own.
   */
  async #use(
    path: string,
    failure: 'listBackupNotRead' | 'listNotRecovered',
    use: (
      servers: StoredServers,
      missing: number,
    ) => Promise<{ readonly servers: readonly ServerRecord[]; readonly message: string }>,
  ): Promise<ServerListBackupAnswer> {
    try {
      // The path comes from the window and must be one of the backup copies.
      if (!this.#paths.includes(resolve(path)) || !(await exists(path))) {
        throw new FailureError('listBackupNotThere');
      }
      const content = await contentOf(path);
      // Has to come before `use`, since recovery would otherwise replace the list with an empty
      // one.
      checkUsable(content);
      const missing = (content.total ?? 0) - content.servers.length;
      return { success: true, missing, ...(await use(content.servers, missing)) };
    } catch (error) {
      return refusal(
        error instanceof FailureError ? error : new FailureError(failure, { detail: messageOf(error) }),
      );
    }
  }
}
