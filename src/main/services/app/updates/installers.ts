import { spawn } from 'node:child_process';
import { constants } from 'node:fs';
import {
  access,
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
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { exists } from '#node/paths';
import { isAlive, runProgram } from '#node/processes';
import { replaceFile, replaceWithCopy } from '#node/safe-file';
import { application } from '../../../application';
import { createDiskSpaceCheck } from './disk-space-check';
import { containsApplication, type Installed } from './installation';

/** How an installation is replaced by a new version. */
export interface UpdateInstaller {
  /** The ending of the download files that this installation can use. */
  readonly ending: string;
  /** What it means when the old version runs again after an update. */
  readonly failureCode: 'updateEndedAtStart' | 'updateNotInstalled';
  /** Throws when this user may not add versions. */
  checkAccess(): Promise<void>;
  /** Prepares a new version beside the current one. Throws when the new version does not run on this computer. */
  prepare(file: string, version: string): Promise<void>;
  isPrepared(version: string): Promise<boolean>;
  /** Deletes prepared versions that are not wanted, and the remains of interrupted preparations. */
  clear(isWanted: (version: string) => boolean): Promise<void>;
  /** Call when this version has started: the previous one is then deleted. */
  confirm(): Promise<void>;
  /**
   * Replaces this version with a prepared one, and starts it if `restart` contains arguments. When that
   * fails, the current version stays and is started.
   */
  install(version: string, restart: readonly string[] | undefined): Promise<void>;
}

const TEST_START_MS = 60_000;

/** Starts a program that keeps running after this process ends. */
async function start(program: string, args: readonly string[]): Promise<void> {
  const child = spawn(program, args, { detached: true, stdio: 'ignore' });
  await new Promise<void>((resolve, reject) => child.once('error', reject).once('spawn', resolve));
  child.unref();
}

const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 });

const namesIn = (folder: string): Promise<readonly string[]> => readdir(folder).catch(() => []);

/** What one user may not delete stays until its owner starts the application. */
const unlessForbidden = (removal: Promise<void>) =>
  removal.catch((error) => {
    if (!['EACCES', 'EPERM'].includes(codeOf(error) ?? '')) throw error;
  });

/** The program of a process. Of other users' processes only the command line can be read. */
async function readProgram(pid: string): Promise<string | undefined> {
  const commandLine = () => readFile(join('/proc', pid, 'cmdline'), 'utf8').catch(() => '');
  return readlink(join('/proc', pid, 'exe')).catch(async () => (await commandLine()).split('\0')[0]);
}

/** Whether any run of the application, also of another user, uses the version in a folder. */
async function isRunning(folder: string): Promise<boolean> {
  const pids = (await namesIn('/proc')).filter((name) => /^\d+$/.test(name));
  const programs = await Promise.all(pids.map(readProgram));
  // A run that was opened by a `vezorivarive://` address hides its command line, so it may use any version.
  return programs.includes(join(folder, 'node', 'node')) || programs.includes(application.name);
}

/**
 * Updates an AppImage, or a folder with a start script. New versions lie beside the program, and an update
 * replaces only the program file, in one step, so that a power cut never leaves the user without a program
 * to start. The previous program stays as `.old` until the new version has started. The start script in the
 * package checks that, and restores the old program if needed.
 */
export class InPlaceInstaller implements UpdateInstaller {
  readonly failureCode = 'updateEndedAtStart';
  readonly #versions: string;
  readonly #old: string;
  /** The file that contains the process id of a new version's first start. */
  readonly #firstStartFile: string;

  constructor(
    private readonly program: string,
    readonly ending: '.tar.gz' | '.AppImage',
  ) {
    this.#versions = `${program}.versions`;
    this.#old = `${program}.old`;
    this.#firstStartFile = `${program}.trial`;
  }

  async checkAccess(): Promise<void> {
    await access(this.#versions, constants.W_OK).catch((cause) => {
      if (codeOf(cause) === 'ENOENT') return;
      throw new FailureError('updateFolderNotWritable', { folder: this.#versions }, { cause });
    });
  }

  async prepare(file: string, version: string): Promise<void> {
    await mkdir(this.#versions, { recursive: true });
    // Another run of the application, with other user data, may prepare the same version.
    const temporaryFolder = await mkdtemp(join(this.#versions, `part-${process.pid}-`));
    try {
      const fresh = await this.#unpack(file, temporaryFolder);
      await this.#testStart(fresh, version);
      // Without this, a power cut soon after the update could leave empty files, and no version that starts.
      await runProgram('sync', ['-f', this.#versions]).catch(() => {});
      await rename(fresh, join(this.#versions, version)).catch(async (error) => {
        if (!(await this.isPrepared(version))) throw error;
      });
    } finally {
      await remove(temporaryFolder);
      await rmdir(this.#versions).catch(() => {}); // fails, as intended, when the folder is not empty
    }
  }

  isPrepared(version: string): Promise<boolean> {
    return exists(join(this.#versions, version));
  }

  async clear(isWanted: (version: string) => boolean): Promise<void> {
    const current = await this.#readCurrentVersion();
    for (const name of await namesIn(this.#versions)) {
      const pid = /^part-(\d+)-/.exec(name)?.[1];
      const path = join(this.#versions, name);
      const isKept = pid
        ? isAlive(Number(pid))
        : name === current || isWanted(name) || (await isRunning(path));
      if (!isKept) await unlessForbidden(remove(path));
    }
    await rmdir(this.#versions).catch(() => {});
  }

  async confirm(): Promise<void> {
    const current = await this.#readCurrentVersion();
    // Another run may have installed a newer version just now.
    if (current && current !== application.version) return;
    await remove(this.#old);
    await remove(this.#firstStartFile);
    if (current) await unlessForbidden(this.#removeFirstVersion(current));
  }

  /** Deletes the version that the user has unpacked, whose files lie beside the program. */
  async #removeFirstVersion(current: string): Promise<void> {
    const folder = dirname(this.program);
    if (!(await containsApplication(folder)) || (await isRunning(folder))) return;
    const names = await namesIn(join(this.#versions, current));
    const others = names.filter((name) => ![basename(this.program), 'package.json'].includes(name));
    // Without its `package.json`, files with these names may belong to the user, so it is deleted last.
    for (const name of [...others, 'package.json']) await remove(join(folder, name));
  }

  async install(version: string, restart: readonly string[] | undefined): Promise<void> {
    try {
      if ((await this.#readCurrentVersion()) !== version) await this.#replaceProgram(version);
    } finally {
      if (restart) await start(this.program, restart);
    }
  }

  async #replaceProgram(version: string): Promise<void> {
    await remove(this.#firstStartFile);
    await remove(this.#old);
    // Some drives do not support links.
    await link(this.program, this.#old).catch(() =>
      replaceWithCopy(this.#old, this.program, { mode: 0o755 }),
    );
    if (this.ending === '.AppImage') return rename(join(this.#versions, version), this.program);
    const path = [this.#versions, version, this.program].map((part) => basename(part)).join('/');
    const script = `#!/bin/sh\nexec "$(dirname "$(readlink -f "$0")")/${path}" "$@"\n`;
    await replaceFile(this.program, script, { mode: 0o755 });
  }

  /**
   * The version that the start script starts. Undefined for a version that was unpacked by hand, and for an
   * AppImage.
   */
  async #readCurrentVersion(program = this.program): Promise<string | undefined> {
    if (this.ending === '.AppImage') return undefined;
    return /^exec .*\.versions\/([^/]+)\//m.exec(await readFile(program, 'utf8'))?.[1];
  }

  /** The archive contains the application in one folder. */
  async #unpack(file: string, temporaryFolder: string): Promise<string> {
    const checkSpace = await createDiskSpaceCheck(temporaryFolder);
    if (this.ending === '.AppImage') {
      checkSpace((await stat(file)).size);
      const fresh = join(temporaryFolder, 'new');
      await copyFile(file, fresh);
      await chmod(fresh, 0o755);
      return fresh;
    }
    let unpacked = 0;
    const filter = ({ size }: ArchiveEntry) => {
      unpacked += size;
      checkSpace(unpacked);
      return true;
    };
    await extractTarGz(file, temporaryFolder, { filter });
    const [folder = ''] = await readdir(temporaryFolder);
    return join(temporaryFolder, folder);
  }

  /** Starts the new version once, because it may need a newer system or be damaged. */
  async #testStart(fresh: string, version: string): Promise<void> {
    const program = this.ending === '.AppImage' ? fresh : join(fresh, basename(this.program));
    const answer = await runProgram(program, ['--version'], { timeoutMs: TEST_START_MS }).catch((error) => ({
      stdout: '',
      stderr: messageOf(error),
    }));
    if (answer.stdout.trim().endsWith(version)) return;
    const detail = (answer.stderr.trim() || answer.stdout.trim()).slice(-300);
    throw new FailureError('updateDoesNotRun', { version, detail });
  }
}

/** On Windows, files in use cannot be replaced, so the installer waits until this process has ended. */
class WindowsInstaller implements UpdateInstaller {
  readonly ending = '-setup.exe';
  readonly failureCode = 'updateNotInstalled';
  readonly #folder = join(application.userDataDir, 'updates', 'waiting');

  /** Nothing to check: each user has an installation of their own. */
  async checkAccess(): Promise<void> {}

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

  /** Nothing to do: the installer has deleted the previous version. */
  async confirm(): Promise<void> {}

  async install(version: string, restart: readonly string[] | undefined): Promise<void> {
    try {
      // With "/CLOSED", the installer does not start the new version.
      await start(this.#installerOf(version), ['/UPDATE', ...(restart ?? ['/CLOSED'])]);
    } catch (error) {
      if (restart) await start(application.program, restart);
      throw error;
    }
  }

  #installerOf(version: string): string {
    return join(this.#folder, `${version}.exe`);
  }
}

/** Undefined where a package manager or the user updates the application. */
export function createInstaller({ installation, canUpdateItself }: Installed): UpdateInstaller | undefined {
  if (!canUpdateItself) return undefined;
  if (installation === 'installer') return new WindowsInstaller();
  return new InPlaceInstaller(application.program, installation === 'folder' ? '.tar.gz' : '.AppImage');
}
