import { createHash } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { renameWhenFree, replaceFile } from '#node/safe-file';

/** An unreadable key must not count as missing, or a new key would replace it. */
async function read(path: string): Promise<string | undefined> {
  try {
    return (await readFile(path, 'utf8')).trim() || undefined;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/**
 * The files that identify this computer's agent at the tunnel service. The key is the only access to a
 * guest account: if it is lost, the addresses that friends know are lost too.
 */
export class AgentKeys {
  /** The file of the current key, which the agent reads as well. */
  readonly path: string;
  /** The key file of older versions, whose agents were managed by the service. */
  readonly #oldPath: string;
  /** Exists when the user wants no account, so that the next start does not create one. */
  readonly #unlinkedPath: string;

  constructor(userDataDir: string) {
    this.path = join(userDataDir, 'playit_agent_key');
    this.#oldPath = join(userDataDir, 'playit_secret');
    this.#unlinkedPath = join(userDataDir, 'playit_unlinked');
  }

  read(): Promise<string | undefined> {
    return read(this.path);
  }

  readOld(): Promise<string | undefined> {
    return read(this.#oldPath);
  }

  async isUnlinked(): Promise<boolean> {
    return (await read(this.#unlinkedPath)) !== undefined;
  }

  /**
   * Stores a new key and keeps the old one beside it. A guest's key gets a file name of its own, so that it
   * is never overwritten. The returned function restores the old state.
   */
  async replace(key: string, { isGuest = false } = {}): Promise<() => Promise<void>> {
    const previous = `${this.path}.previous`;
    const [before, wasUnlinked] = [await this.read(), await this.isUnlinked()];
    if (before) await replaceFile(previous, before, { mode: 0o600 });
    if (before && isGuest) {
      const hash = createHash('sha256').update(before).digest('hex').slice(0, 8);
      await replaceFile(`${this.path}.guest-${hash}`, before, { mode: 0o600 });
    }
    await replaceFile(this.path, key, { mode: 0o600 });
    await rm(this.#unlinkedPath, { force: true }).catch(() => {}); // ignored while there is a key
    return async () => {
      if (wasUnlinked) await replaceFile(this.#unlinkedPath, '1');
      if (before) await renameWhenFree(previous, this.path);
      else await rm(this.path, { force: true });
    };
  }

  /** Moves the key of an older version to the current file. */
  async migrateOldKey(): Promise<void> {
    const key = await this.readOld();
    if (key) await replaceFile(this.path, key, { mode: 0o600 });
    await rm(this.#oldPath, { force: true });
  }

  /** Renames a key that the service has rejected. The file is kept in case the service was wrong. */
  async markRejected(): Promise<void> {
    await replaceFile(this.#unlinkedPath, '1');
    await renameWhenFree(this.path, `${this.path}.rejected`);
  }

  /**
   * Deletes the current key last: if another one cannot be deleted, this throws and the computer stays linked. The next
   * start would use any key that is left.
   */
  async remove(): Promise<void> {
    await replaceFile(this.#unlinkedPath, '1');
    try {
      for (const path of [this.#oldPath, `${this.path}.previous`, `${this.path}.rejected`, this.path]) {
        await rm(path, { force: true });
      }
    } catch (error) {
      await rm(this.#unlinkedPath, { force: true });
      throw error;
    }
  }
}
