import { copyFile, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { exists } from '#node/places';
import { renameWhenFree, replaceFile } from '#node/safe-file';
import type { StoredServer } from '#shared/types/server-record';
import { serverFromRow } from './rows';

type Servers = readonly StoredServer[];

/** The copies of the list that are kept, newest first. */
export const BACKUP_NAMES = ['servers_backup.json', 'servers_backup_2.json'] as const;

interface ListOnDisk {
  readonly servers: Servers;
  /** Where it came from. "lost": it was damaged, and no copy could be used; what it held is not known. */
  readonly source: 'list' | 'backup' | 'lost';
}

/** The entries of a list file; nothing when its text is no list. */
function entriesOf(text: string): readonly unknown[] | undefined {
  try {
    const read: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
    return Array.isArray(read) ? read : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The list of servers on disk with its two copies. Whatever happens in the middle of a write, one of the three is
 * whole; whatever was found damaged is kept beside them before it is overwritten. Its owner calls it one call at
 * a time.
 */
export class ServerListFile {
  readonly #path: string;
  readonly #backups: readonly [string, string];
  /** Says that the list is empty because its last server was removed: the copies still hold that server. */
  readonly #emptied: string;
  #isDamaged = false;
  /** Entries that nobody here understands. They may be servers to another version, and stay in the file as they are. */
  #foreign: readonly unknown[] = [];

  constructor(userDataDir: string) {
    this.#path = join(userDataDir, 'servers.json');
    this.#backups = [join(userDataDir, BACKUP_NAMES[0]), join(userDataDir, BACKUP_NAMES[1])];
    this.#emptied = join(userDataDir, 'servers.json.emptied');
  }

  /** Fails when the file is there and cannot be read. What it holds is then unknown, and nothing is changed. */
  async read(): Promise<ListOnDisk> {
    const text = await this.#text();
    const entries = text === undefined ? [] : entriesOf(text);
    const servers = this.#serversOf(entries ?? []);
    if (servers.length > 0) {
      await rm(this.#emptied, { force: true }).catch(() => {});
      await this.#rotate();
      return { servers, source: 'list' };
    }
    const isEmptyList = entries?.length === 0 || (entries !== undefined && (await exists(this.#emptied)));
    this.#isDamaged = !isEmptyList && text?.trim() !== '';
    if (!isEmptyList) {
      console.warn(
        this.#isDamaged
          ? 'servers.json contains invalid data (not an array), attempting backup recovery'
          : 'servers.json is empty, checking for backups',
      );
    }
    const recovered = await this.#recover();
    if (recovered.length > 0) return { servers: recovered, source: 'backup' };
    if (!isEmptyList) return { servers: [], source: 'lost' };
    if (text === undefined) {
      await replaceFile(this.#path, '[]').catch((error) => console.warn('[ServerList]', messageOf(error)));
    }
    return { servers: [], source: 'list' };
  }

  /** Either the new list is stored, or it fails and the old one stands. */
  async write(servers: Servers): Promise<void> {
    if (this.#isDamaged) {
      const aside = `${this.#path}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`;
      await copyFile(this.#path, aside);
      console.warn(`[ServerList] The damaged list is kept as ${aside}`);
    }
    if (servers.length === 0) await replaceFile(this.#emptied, '');
    const text = JSON.stringify([...servers, ...this.#foreign], null, 2);
    await replaceFile(this.#path, text);
    this.#isDamaged = false;
    if (servers.length === 0) return;
    await rm(this.#emptied, { force: true }).catch(() => {});
    await this.#rotate();
  }

  #serversOf(entries: readonly unknown[]): Servers {
    const foreign = entries.filter((entry) => serverFromRow(entry) === undefined);
    if (foreign.length > 0) {
      console.warn(`[ServerList] ${foreign.length} entries of the list are no servers`);
      this.#foreign = foreign;
    }
    return entries.flatMap((entry) => serverFromRow(entry) ?? []);
  }

  async #text(): Promise<string | undefined> {
    try {
      return await readFile(this.#path, 'utf8');
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return undefined;
      throw new FailureError('serverListUnreadable', { detail: messageOf(error) }, { cause: error });
    }
  }

  /** The newer copy becomes the older one. When there is no room for a new copy, both stay as they are. */
  async #rotate(): Promise<void> {
    const [newer, older] = this.#backups;
    const next = `${newer}.tmp`;
    try {
      await copyFile(this.#path, next);
      await renameWhenFree(newer, older).catch((error) => {
        if (codeOf(error) !== 'ENOENT') console.warn('Failed to rotate backup to backup2:', messageOf(error));
      });
      await renameWhenFree(next, newer);
    } catch (error) {
      console.warn('[ServerList] The list was not copied:', messageOf(error));
      await rm(next, { force: true }).catch(() => {});
    }
  }

  async #recover(): Promise<Servers> {
    if (await exists(this.#emptied)) return [];
    for (const [index, path] of this.#backups.entries()) {
      try {
        const servers = this.#serversOf(entriesOf(await readFile(path, 'utf8')) ?? []);
        if (servers.length === 0) continue;
        // On a full disk the list is there all the same; the next change stores it.
        await this.write(servers).catch((error) => console.warn('[ServerList]', messageOf(error)));
        return servers;
      } catch (error) {
        if (codeOf(error) === 'ENOENT') continue;
        console.warn(`Failed to recover from ${BACKUP_NAMES[index]}:`, messageOf(error));
      }
    }
    return [];
  }
}
