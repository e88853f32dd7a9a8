import { spawn } from 'node:child_process';
import {
  chmod,
  copyFile,
  link,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  readlink,
  rename,
  rm,
  rmdir,
  stat,
} from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { type ArchiveEntry, extractTarGz } from '#node/archive';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { exists } from '#node/places';
import { isAlive, runProgram } from '#node/processes';
import { replaceFile, replaceWithCopy } from '#node/safe-file';
import { application } from '../../../application';
import { diskRoomAt } from './disk-room';
import type { Installed } from './installation';

/** How an installation takes in a new version. */
export interface Renewal {
  /** How the names of the files end that it can use. */
  readonly ending: string;
  /** Lays a new version ready, and fails when it does not run here. Nothing of the present one changes. */
  prepare(file: string, version: string): Promise<void>;
  isPrepared(version: string): Promise<boolean>;
  /** Deletes versions that lie ready, and what is left of cut-short preparations. */
  clear(isWanted: (version: string) => boolean): Promise<void>;
  /** This version has started, so the one before it is not needed any more. */
  confirm(): Promise<void>;
  /**
   * Puts a prepared version in the place of this one, and starts it with these arguments, if there are any. When it
   * cannot be put there, the present version stays and is started.
   */
  install(version: string, restart: readonly string[] | undefined): Promise<void>;
}

const TRIAL_MS = 60_000;

/** Starts a program that outlives this one. */
async function start(program: string, args: readonly string[]): Promise<void> {
  const child = spawn(program, args, { detached: true, stdio: 'ignore' });
  await new Promise<void>((resolve, reject) => child.once('error', reject).once('spawn', resolve));
  child.unref();
}

const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 });

const namesIn = (folder: string): Promise<readonly string[]> => readdir(folder).catch(() => []);

/** Whether some run of the application, perhaps with other user data, uses the version in a folder. */
async function isRunning(folder: string): Promise<boolean> {
  const node = join(folder, 'node', 'node');
  const programs = (await namesIn('/proc'))
    .filter((name) => /^\d+$/.test(name))
    .map((pid) => readlink(join('/proc', pid, 'exe')).catch(() => ''));
  return (await Promise.all(programs)).includes(node);
}

/**
 * For an AppImage, or a folder with a start script. New versions lie beside the program, and an update replaces only that
 * one file, which happens at once or not at all: whenever the computer goes off, there is something to start.
 *
 * The program before it stays as `.old` until the new version has started. The start script in the package watches over
 * that, and puts the old one back.
 */
export class Exchange implements Renewal {
  readonly #versions: string;
  readonly #old: string;
  /** Notes the process of the first start of a new version. */
  readonly #trial: string;

  constructor(
    private readonly program: string,
    readonly ending: '.tar.gz' | '.AppImage',
  ) {
    this.#versions = `${program}.versions`;
    this.#old = `${program}.old`;
    this.#trial = `${program}.trial`;
  }

  async prepare(file: string, version: string): Promise<void> {
    await mkdir(this.#versions, { recursive: true });
    // Another run of the application, with other user data, may be at it as well.
    const aside = await mkdtemp(join(this.#versions, `part-${process.pid}-`));
    try {
      const fresh = await this.#unpack(file, aside);
      await this.#tryOut(fresh, version);
      // Else a power cut soon after the update could leave empty files, and no version that starts.
      await runProgram('sync', ['-f', this.#versions]).catch(() => {});
      await rename(fresh, join(this.#versions, version)).catch(async (error) => {
        if (!(await this.isPrepared(version))) throw error;
      });
    } finally {
      await remove(aside);
      await rmdir(this.#versions).catch(() => {}); // unless something lies there
    }
  }

  isPrepared(version: string): Promise<boolean> {
    return exists(join(this.#versions, version));
  }

  async clear(isWanted: (version: string) => boolean): Promise<void> {
    const present = await this.#present();
    for (const name of await namesIn(this.#versions)) {
      const pid = /^part-(\d+)-/.exec(name)?.[1];
      const path = join(this.#versions, name);
      const isKept = pid
        ? isAlive(Number(pid))
        : name === present || isWanted(name) || (await isRunning(path));
      if (!isKept) await remove(path);
    }
    await rmdir(this.#versions).catch(() => {});
  }

  async confirm(): Promise<void> {
    const present = await this.#present();
    // Another run may have put a newer one in place just now.
    if (present && present !== application.version) return;
    const isFirstUpdate =
      present && (await exists(this.#old)) && (await this.#present(this.#old)) === undefined;
    await remove(this.#old);
    await remove(this.#trial);
    if (!isFirstUpdate || (await isRunning(dirname(this.program)))) return;
    // The version that was unpacked by hand lies around the program. Later, such names may be the user's own.
    for (const name of await namesIn(join(this.#versions, present))) {
      if (name !== basename(this.program)) await remove(join(dirname(this.program), name));
    }
  }

  async install(version: string, restart: readonly string[] | undefined): Promise<void> {
    try {
      if ((await this.#present()) !== version) await this.#put(version);
    } finally {
      if (restart) await start(this.program, restart);
    }
  }

  async #put(version: string): Promise<void> {
    await remove(this.#trial);
    await remove(this.#old);
    // Some drives know no links.
    await link(this.program, this.#old).catch(() =>
      replaceWithCopy(this.#old, this.program, { mode: 0o755 }),
    );
    if (this.ending === '.AppImage') return rename(join(this.#versions, version), this.program);
    const path = [this.#versions, version, this.program].map((part) => basename(part)).join('/');
    const script = `#!/bin/sh\nexec "$(dirname "$(readlink -f "$0")")/${path}" "$@"\n`;
    await replaceFile(this.program, script, { mode: 0o755 });
  }

  /** The version that the start script leads to; undefined for one that was unpacked by hand, and for an AppImage. */
  async #present(program = this.program): Promise<string | undefined> {
    if (this.ending === '.AppImage') return undefined;
    return /^exec .*\.versions\/([^/]+)\//m.exec(await readFile(program, 'utf8'))?.[1];
  }

  /** The application lies in a folder of its own within the archive. */
  async #unpack(file: string, aside: string): Promise<string> {
    const checkRoom = await diskRoomAt(aside);
    if (this.ending === '.AppImage') {
      checkRoom((await stat(file)).size);
      const fresh = join(aside, 'new');
      await copyFile(file, fresh);
      await chmod(fresh, 0o755);
      return fresh;
    }
    let unpacked = 0;
    const filter = ({ size }: ArchiveEntry) => {
      unpacked += size;
      checkRoom(unpacked);
      return true;
    };
    await extractTarGz(file, aside, { filter });
    const [folder = ''] = await readdir(aside);
    return join(aside, folder);
  }

  /** It may need a newer system than this one, or have been packed badly. */
  async #tryOut(fresh: string, version: string): Promise<void> {
    const program = this.ending === '.AppImage' ? fresh : join(fresh, basename(this.program));
    const answer = await runProgram(program, ['--version'], { timeoutMs: TRIAL_MS }).catch((error) => ({
      stdout: '',
      stderr: messageOf(error),
    }));
    if (answer.stdout.trim().endsWith(version)) return;
    const detail = (answer.stderr.trim() || answer.stdout.trim()).slice(-300);
    throw new FailureError('updateDoesNotRun', { version, detail });
  }
}

/** On Windows, files in use cannot be replaced: the installer waits until this process has ended. */
class WindowsInstaller implements Renewal {
  readonly ending = '-setup.exe';
  readonly #folder = join(application.userDataDir, 'updates', 'waiting');

  async prepare(file: string, version: string): Promise<void> {
    await mkdir(this.#folder, { recursive: true });
    await rename(file, this.#installerOf(version));
  }

  isPrepared(version: string): Promise<boolean> {
    return exists(this.#installerOf(version));
  }

  async clear(isWanted: (version: string) => boolean): Promise<void> {
    for (const name of await namesIn(this.#folder)) {
      if (!isWanted(basename(name, '.exe'))) await remove(join(this.#folder, name));
    }
  }

  /** The installer has deleted the version before this one. */
  async confirm(): Promise<void> {}

  async install(version: string, restart: readonly string[] | undefined): Promise<void> {
    try {
      await start(this.#installerOf(version), restart ? ['/UPDATE'] : ['/UPDATE', '/CLOSED']);
    } catch (error) {
      if (restart) await start(application.launcher, restart);
      throw error;
    }
  }

  #installerOf(version: string): string {
    return join(this.#folder, `${version}.exe`);
  }
}

/** Undefined where somebody else renews the application. */
export function renewalOf({ installation, isRenewable }: Installed): Renewal | undefined {
  if (!isRenewable) return undefined;
  if (installation === 'installer') return new WindowsInstaller();
  return new Exchange(application.launcher, installation === 'folder' ? '.tar.gz' : '.AppImage');
}
