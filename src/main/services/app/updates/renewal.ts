import { spawn } from 'node:child_process';
import { chmod, copyFile, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { extractTarGz } from '#node/archive';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { exists } from '#node/places';
import { runProgram } from '#node/processes';
import { application } from '../../../application';
import type { Installation } from './installation';

/** How an installation takes in a new version. */
export interface Renewal {
  /** How the names of the files end that it can use. */
  readonly ending: string;
  /** Lays the new version ready, and fails when it does not run here. Nothing of the present one changes. */
  prepare(file: string, version: string): Promise<void>;
  isPrepared(): Promise<boolean>;
  /** Forgets what is left of updates, whether they were installed or not. */
  clear(): Promise<void>;
  /**
   * Puts the new version in the place of this one and starts it, if wanted, with these arguments. Whatever fails, the
   * present version stays or comes back, and runs again if one was to be started.
   */
  install(restart: readonly string[] | undefined): Promise<void>;
}

/** A version that cannot start ends within this time. */
const START_MS = 8000;
const TRIAL_MS = 60_000;

/** Starts a program that outlives this one. Fails when it gives up at once. */
async function start(program: string, args: readonly string[], watchMs = 0): Promise<void> {
  const child = spawn(program, args, { detached: true, stdio: 'ignore', windowsHide: true });
  await new Promise<void>((resolve, reject) => {
    child.once('error', reject);
    child.once('spawn', () => setTimeout(resolve, watchMs));
    child.once('exit', (code) => (code === 0 ? resolve() : reject(new Error(`It ended with ${code}`))));
  });
  child.unref();
}

/** The application is a folder or a single file: the new one lies beside it, and the two change places. */
export class Exchange implements Renewal {
  readonly #fresh: string;
  readonly #old: string;
  readonly #unfinished: string;

  constructor(
    private readonly place: string,
    readonly ending: '.tar.gz' | '.AppImage',
  ) {
    this.#fresh = `${place}.new`;
    this.#old = `${place}.old`;
    this.#unfinished = `${place}.part`;
  }

  async prepare(file: string, version: string): Promise<void> {
    await this.#remove(this.#unfinished, this.#fresh);
    try {
      const fresh = await this.#unpack(file);
      await this.#tryOut(fresh, version);
      await rename(fresh, this.#fresh);
    } finally {
      await this.#remove(this.#unfinished);
    }
  }

  isPrepared(): Promise<boolean> {
    return exists(this.#fresh);
  }

  clear(): Promise<void> {
    return this.#remove(this.#unfinished, this.#fresh, this.#old);
  }

  async install(restart: readonly string[] | undefined): Promise<void> {
    try {
      await this.#remove(this.#old);
      await rename(this.place, this.#old);
      try {
        await rename(this.#fresh, this.place);
        if (restart) await start(this.#programOf(this.place), restart, START_MS);
      } catch (error) {
        await rename(this.place, this.#fresh).catch(() => {}); // it may never have come there
        // A version that ran for a while has cleared the old one away, and is better than none.
        await rename(this.#old, this.place).catch(() => rename(this.#fresh, this.place));
        throw error;
      }
    } catch (error) {
      if (restart) await start(this.#programOf(this.place), restart);
      throw error;
    }
  }

  #programOf(version: string): string {
    return this.ending === '.AppImage' ? version : join(version, 'vezorivarive');
  }

  /** The application lies in a folder of its own within the archive. */
  async #unpack(file: string): Promise<string> {
    if (this.ending === '.AppImage') {
      await copyFile(file, this.#unfinished);
      await chmod(this.#unfinished, 0o755);
      return this.#unfinished;
    }
    await extractTarGz(file, this.#unfinished);
    const [folder = ''] = await readdir(this.#unfinished);
    return join(this.#unfinished, folder);
  }

  /** It may need a newer system than this one, or have been packed badly. */
  async #tryOut(fresh: string, version: string): Promise<void> {
    const answer = await runProgram(this.#programOf(fresh), ['--version'], { timeoutMs: TRIAL_MS }).catch(
      (error) => ({
        stdout: '',
        stderr: messageOf(error),
      }),
    );
    if (answer.stdout.trim().endsWith(version)) return;
    const detail = (answer.stderr.trim() || answer.stdout.trim()).slice(-300);
    throw new FailureError('updateDoesNotRun', { version, detail });
  }

  async #remove(...paths: readonly string[]): Promise<void> {
    for (const path of paths) await rm(path, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** On Windows, files in use cannot be replaced: the installer waits until this process has ended. */
class WindowsInstaller implements Renewal {
  readonly ending = '-setup.exe';
  readonly #installer = join(application.userDataDir, 'updates', 'waiting-setup.exe');

  async prepare(file: string): Promise<void> {
    await rename(file, this.#installer);
  }

  isPrepared(): Promise<boolean> {
    return exists(this.#installer);
  }

  clear(): Promise<void> {
    return rm(this.#installer, { force: true });
  }

  async install(restart: readonly string[] | undefined): Promise<void> {
    try {
      await start(this.#installer, restart ? ['/UPDATE'] : ['/UPDATE', '/CLOSED']);
    } catch (error) {
      if (restart) await start(application.launcher, restart);
      throw error;
    }
  }
}

/** Undefined where somebody else renews the application. */
export function renewalOf(installation: Installation, place: string | undefined): Renewal | undefined {
  if (!place) return undefined;
  if (installation === 'installer') return new WindowsInstaller();
  return new Exchange(place, installation === 'folder' ? '.tar.gz' : '.AppImage');
}
