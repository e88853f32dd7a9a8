/*
 * Checks what the installer and the start script do when two users share one program folder. Root,
 * who runs the tests, plays one user, and child processes with the ids of NOBODY play the other,
 * since a user id belongs to a whole process. The installer is therefore bundled into the shared
 * folder and run from there; its standard output carries the failure code, and empty output means
 * success. On other systems, or without root, the tests are skipped.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  chownSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { nodeBuild } from '../../../../../scripts/build.mjs';
import { START_SCRIPT } from '../../../../../scripts/packaging/application.mjs';

/** The user "nobody" of Linux. The test itself runs as root, whose processes that user cannot look into. */
const NOBODY = { uid: 65534, gid: 65534 };

/** Calls the installer and prints its failure. */
const PROGRAM = `
  import { InPlaceInstaller } from './installers';
  const [program, work] = process.argv.slice(2);
  const installer = new InPlaceInstaller(program, '.tar.gz');
  await (work === 'clear' ? installer.clear(() => false) : installer.checkAccess()).catch((error) =>
    process.stdout.write(error.failure?.code ?? error.stack),
  );
`;

const canChangeUser = process.platform === 'linux' && process.getuid?.() === 0;

/** A folder that all users share. */
let folder: string;
let program: string;
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'shared-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // mkdtemp creates the folder for its owner alone, so without this the other user could not even
  // enter it.
  chmodSync(folder, 0o777);
  program = join(folder, 'vezorivarive');
});

async function asNobody(work: 'clear' | 'checkAccess'): Promise<string> {
  const outfile = join(folder, 'program.mjs');
  // Built once for each test's folder; a second call in the same test reuses the bundle. The
  // source comes from a string, so resolveDir is what lets its relative import be found.
  if (!existsSync(outfile)) {
    const stdin = { contents: PROGRAM, resolveDir: import.meta.dirname, loader: 'ts' } as const;
    await build({ ...(nodeBuild as BuildOptions), sourcemap: false, stdin, outfile });
  }
  const args = [outfile, program, work, `--user-data=${folder}`];
  return execFileSync(process.execPath, args, { ...NOBODY, encoding: 'utf8' });
}

it.runIf(canChangeUser).each([
  ['by hand', undefined],
  ['by a link', 'VezorIvarive'],
])('keeps a version that another user has started %s', async (_how, title) => {
  writeFileSync(program, '');
  const version = join(folder, 'vezorivarive.versions', '1');
  const node = join(version, 'node', 'node');
  mkdirSync(dirname(node), { recursive: true });
  copyFileSync('/bin/sleep', node);
  // Deleting a file needs write access to its folder, not to the file. With these folders handed
  // over, only the installer's own decision keeps the version in place.
  for (const place of [dirname(version), version, dirname(node)]) chownSync(place, NOBODY.uid, NOBODY.gid);

  // An undefined argv0 leaves the path as the process title; the second case hides the path behind
  // another title.
  const running = spawn(node, ['60'], { argv0: title });
  onTestFinished(() => void running.kill());
  await once(running, 'spawn');
  expect(await asNobody('clear')).toBe('');
  expect(existsSync(node)).toBe(true);
  running.kill();
  // Waits for the real end of the process, so that the same call must now delete the version.
  await once(running, 'exit');
  expect(await asNobody('clear')).toBe('');
  expect(existsSync(version)).toBe(false);
});

it.runIf(canChangeUser)('tells a user who may not write to the folder of another one', async () => {
  expect(await asNobody('checkAccess')).toBe('');
  // Root owns this folder, and mode 0755 lets others read but not write, although the folder
  // around it stays open to everyone.
  mkdirSync(join(folder, 'vezorivarive.versions'), { mode: 0o755 });
  expect(await asNobody('checkAccess')).toBe('updateFolderNotWritable');
});

it.runIf(canChangeUser)('does not restore the old version while another user starts the new one', () => {
  writeFileSync(program, START_SCRIPT, { mode: 0o755 });
  mkdirSync(join(folder, 'node'));
  writeFileSync(join(folder, 'node', 'node'), '#!/bin/sh\necho new\n', { mode: 0o755 });
  writeFileSync(`${program}.old`, '#!/bin/sh\necho old\n', { mode: 0o755 });
  const first = spawn('sleep', ['60']);
  onTestFinished(() => void first.kill());
  // Names a living process of root. The other user may not signal it, yet the start script must
  // still run the new version.
  writeFileSync(`${program}.trial`, `${first.pid}\n`);
  expect(execFileSync(program, { ...NOBODY, encoding: 'utf8' })).toBe('new\n');
  expect(readFileSync(program, 'utf8')).toBe(START_SCRIPT);
});
