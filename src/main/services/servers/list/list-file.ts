import { copyFile, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { exists } from '#node/paths';
import { renameWhenFree, replaceFile } from '#node/safe-file';
import type { StoredServer } from '#shared/types/server-record';
import { serverFromRow } from './rows';

type StoredServers = readonly StoredServer[];

/** The backup copies of the list, newest first. */
export const BACKUP_NAMES = ['servers_backup.json', 'servers_backup_2.json'] as const;

interface ListOnDisk {
  readonly servers: StoredServers;
  /** "lost": the list was damaged and no backup copy could be used. */
  readonly source: 'list' | 'backup' | 'lost';
}

/** The entries of a list file, or undefined if the text is not a JSON list. */
function entriesOf(text: string): readonly unknown[] | undefined {
  try {
    const read: unknown = JSON.parse(text.replace(/^\uFEFF/, ''));
    return Array.isArray(read) ? read : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The list of servers on disk with two backup copies. An interrupted write leaves at least one of the three files
 * intact, and a damaged file is saved under another name before it is overwritten. Calls must not overlap.
 */
export class ServerListFile {
  readonly #path: string;
  readonly #backups: readonly [string, string];
  /** This file exists if the user removed the last server, so that the backup copies do not restore it. */
  readonly #emptiedMarker: string;
  #isDamaged = false;
  /** Entries that this version cannot read. They stay in the file for other versions. */
  #unknownEntries: readonly unknown[] = [];

  constructor(userDataDir: string) {
    this.#path = join(userDataDir, 'servers.json');
    this.#backups = [join(userDataDir, BACKUP_NAMES[0]), join(userDataDir, BACKUP_NAMES[1])];
    this.#emptiedMarker = join(userDataDir, 'servers.json.emptied');
  }

  /** Throws if the file exists but cannot be read, and then changes nothing. */
  async read(): Promise<ListOnDisk> {
    const text = await this.#readText();
    const entries = text === undefined ? [] : entriesOf(text);
    const servers = this.#serversOf(entries ?? []);
    if (servers.length > 0) {
      await rm(this.#emptiedMarker, { force: true }).catch(() => {});
      await this.#rotate();
      return { servers, source: 'list' };
    }
    // After the user has removed the last server, the file may still contain unreadable entries.
    const isEmptyList =
      entries?.length === 0 || (entries !== undefined && (await exists(this.#emptiedMarker)));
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
      await replaceFile(this.#path, '[]').catch((error) =>
        console.warn('[ServerList] servers.json was not created:', messageOf(error)),
      );
    }
    return { servers: [], source: 'list' };
  }

  /** Saves the list. If this throws, the old list is unchanged. */
  async write(servers: StoredServers): Promise<void> {
    if (this.#isDamaged) {
      const aside = `${this.#path}.damaged-${new Date().toISOString().replace(/[:.]/g, '-')}`;
      await copyFile(this.#path, aside);
      console.warn(`[ServerList] The damaged list was saved as ${aside}`);
    }
    if (servers.length === 0) await replaceFile(this.#emptiedMarker, '');
    const text = JSON.stringify([...servers, ...this.#unknownEntries], null, 2);
    await replaceFile(this.#path, text);
    this.#isDamaged = false;
    if (servers.length === 0) return;
    await rm(this.#emptiedMarker, { force: true }).catch(() => {});
    await this.#rotate();
  }

  #serversOf(entries: readonly unknown[]): StoredServers {
    const foreign = entries.filter((entry) => serverFromRow(entry) === undefined);
    if (foreign.length > 0) {
      console.warn(`[ServerList] ${foreign.length} entries of the list could not be read as servers`);
      this.#unknownEntries = foreign;
    }
    return entries.flatMap((entry) => serverFromRow(entry) ?? []);
  }

  async #readText(): Promise<string | undefined> {
    try {
      return await readFile(this.#path, 'utf8');
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return undefined;
      throw new FailureError('serverListUnreadable', { detail: messageOf(error) }, { cause: error });
    }
  }

  /** Replaces the older backup copy by the newer one, and that by the current list. Keeps both if the disk is full. */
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
      console.warn('[ServerList] The backup copy of the list was not written:', messageOf(error));
      await rm(next, { force: true }).catch(() => {});
    }
  }

  async #recover(): Promise<StoredServers> {
    if (await exists(this.#emptiedMarker)) return [];
    for (const [index, path] of this.#backups.entries()) {
      try {
        const servers = this.#serversOf(entriesOf(await readFile(path, 'utf8')) ?? []);
        if (servers.length === 0) continue;
        // If the disk is full, the recovered list is still usable, and the next change saves it.
        await this.write(servers).catch((error) =>
          console.warn('[ServerList] The recovered list was not saved:', messageOf(error)),
        );
        return servers;
      } catch (error) {
        if (codeOf(error) === 'ENOENT') continue;
        console.warn(`Failed to recover from ${BACKUP_NAMES[index]}:`, messageOf(error));
      }
    }
    return [];
  }
}
