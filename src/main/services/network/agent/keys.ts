import { createHash } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { renameWhenFree, replaceFile } from '#node/safe-file';

/** What is there but cannot be read must not pass for missing: a new key would take its place. */
async function read(path: string): Promise<string | undefined> {
  try {
    return (await readFile(path, 'utf8')).trim() || undefined;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/**
 * The files that say which agent of the tunnel service this computer is. Its key is the only way into a guest's account:
 * without it, the addresses that friends know are gone for good.
 */
export class AgentKeys {
  /** Read by the agent as well. */
  readonly path: string;
  /** Of versions whose agents the service managed. */
  readonly #oldPath: string;
  /** Says that the user wants no account, so that none is made at the next start. */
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
   * The former key stays beside the new one; that of a guest under a name of its own, where no later one takes its place.
   * The returned function brings everything back as it was.
   */
  async replace(key: string, { isGuest = false } = {}): Promise<() => Promise<void>> {
    const previous = `${this.path}.previous`;
    const [before, wasUnlinked] = [await this.read(), await this.isUnlinked()];
    if (before) await replaceFile(previous, before, { mode: 0o600 });
    if (before && isGuest) {
      const mark = createHash('sha256').update(before).digest('hex').slice(0, 8);
      await replaceFile(`${this.path}.guest-${mark}`, before, { mode: 0o600 });
    }
    await replaceFile(this.path, key, { mode: 0o600 });
    await rm(this.#unlinkedPath, { force: true });
    return async () => {
      if (wasUnlinked) await replaceFile(this.#unlinkedPath, '1');
      if (before) await renameWhenFree(previous, this.path);
      else await rm(this.path, { force: true });
    };
  }

  /** The key of an older version takes its place among today's. */
  async adoptOld(): Promise<void> {
    const key = await this.readOld();
    if (key) await replaceFile(this.path, key, { mode: 0o600 });
    await rm(this.#oldPath, { force: true });
  }

  /** The service has refused the key. It is kept, in case the service was wrong. */
  async setAside(): Promise<void> {
    await replaceFile(this.#unlinkedPath, '1');
    await renameWhenFree(this.path, `${this.path}.rejected`);
  }

  /** Fails when a key stays: the next start would link this computer again. */
  async remove(): Promise<void> {
    await replaceFile(this.#unlinkedPath, '1');
    try {
      for (const path of [this.path, this.#oldPath, `${this.path}.previous`, `${this.path}.rejected`]) {
        await rm(path, { force: true });
      }
    } catch (error) {
      await rm(this.#unlinkedPath, { force: true });
      throw error;
    }
  }
}
