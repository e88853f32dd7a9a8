/*
 * Builds three small Debian packages and installs them one after another with the real dpkg, into
 * a temporary root with its own package database. A process started from the first version must
 * keep that version's files through the next installation, and lose them once it has ended.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { findDebianPacker, packDebian } from '../../../../../scripts/packaging/linux.mjs';

it.runIf(findDebianPacker() && process.getuid?.() === 0)(
  'keeps a running version complete, and deletes it afterwards',
  async () => {
    const folder = realpathSync(mkdtempSync(join(tmpdir(), 'debian-')));
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
    const root = join(folder, 'root');
    const home = join(root, 'opt/VezorIvarive');
    mkdirSync(join(root, 'var/lib/dpkg/info'), { recursive: true });
    mkdirSync(join(root, 'var/lib/dpkg/updates'));
    writeFileSync(join(root, 'var/lib/dpkg/status'), '');
    // The database starts empty, so missing dependencies have to be ignored. Package scripts run
    // without chroot, because the temporary root contains no shell.
    const dpkg = (...args: string[]) =>
      execFileSync(
        'dpkg',
        [
          `--root=${root}`,
          '--force-script-chrootless,not-root,depends',
          `--log=${join(folder, 'log')}`,
          ...args,
        ],
        { stdio: 'pipe' },
      );
    /** Builds and installs a package with the given code, and returns the folder of the installed version. */
    const install = async (piece: string): Promise<string> => {
      const work = join(folder, piece);
      const application = join(work, 'application');
      mkdirSync(join(application, 'node'), { recursive: true });
      // A copy of `sleep` stands in for the program, so a process can run from inside the
      // version's folder for as long as the test needs.
      copyFileSync('/bin/sleep', join(application, 'node/node'));
      writeFileSync(join(application, piece), '');
      writeFileSync(join(application, 'vezorivarive'), '');
      const file = join(work, 'vezorivarive.deb');
      await packDebian({ application, file, arch: 'x64', work });
      dpkg('--install', file);
      return dirname(realpathSync(join(home, 'vezorivarive')));
    };

    const first = await install('one');
    const running = spawn(join(first, 'node/node'), ['60']);
    onTestFinished(() => void running.kill());
    const second = await install('two');
    expect([existsSync(join(first, 'one')), readdirSync(second).includes('one')]).toEqual([true, false]);
    running.kill();
    // The signal alone is not enough: until the process has exited, the next installation could
    // still find the first version in use.
    await once(running, 'exit');
    const third = await install('three');
    expect(readdirSync(join(home, 'vezorivarive.versions'))).toEqual([third.split('/').at(-1)]);
    dpkg('--remove', 'vezorivarive');
    expect(existsSync(home)).toBe(false);
  },
);
