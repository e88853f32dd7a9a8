import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { JAVA, writeJdk } from '../../../sandbox/stand-ins/java-vendor';
import { findInstalledJava, listInstalledJavas, managedMajorOf } from './managed-folder';

let root: string;
beforeEach(() => {
  // The root lies one level down and does not exist yet. Tests can thus put files outside it that
  // the cleanup of the parent still removes.
  root = join(mkdtempSync(join(tmpdir(), 'java-folder-')), 'java');
});
afterEach(() => rmSync(dirname(root), { recursive: true, force: true }));

const UPDATE = 'jdk-21-quorl-aaaaaaaaaaaaaaaa-12345678';

async function fill(...folders: readonly string[]) {
  for (const folder of folders) await writeJdk(join(root, folder), '21.0.5+11');
}
/**
 * Accepts any value, so that a test can also write a pointer that is not text. The root must exist
 * by then, so `fill` comes first.
 */
const point = (directory: unknown) =>
  writeFileSync(join(root, 'current-21.json'), JSON.stringify({ directory, version: '21.0.5+11' }));

test('finds the runtime of a major version by its pointer, or an installed one', async () => {
  await fill('jdk-211', 'jdk-21', UPDATE);
  point(UPDATE);
  const found = () => findInstalledJava(root, 21);
  expect(await found()).toBe(join(root, UPDATE, JAVA));
  // The pointer now names a missing folder, which makes reading it fail and leaves the choice to
  // the folder names.
  rmSync(join(root, UPDATE), { recursive: true });
  expect(await found()).toBe(join(root, `jdk-21/${JAVA}`));
  // Only `jdk-211` is left, and its digits are read as a whole, so it does not pass for 21.
  rmSync(join(root, 'jdk-21'), { recursive: true });
  expect(await found()).toBeUndefined();
  await fill('jdk-21.0.5+11');
  expect(await found()).toBe(join(root, `jdk-21.0.5+11/${JAVA}`));
});

// The rows are functions because some create links, which must happen after `fill` has made the
// root. `symlinkSync` returns undefined, so `??` passes on the folder's name.
test.each<[string, () => unknown]>([
  ['in capitals', () => UPDATE.toUpperCase()],
  ['elsewhere', () => `../outside/${UPDATE}`],
  ['of another major', () => UPDATE.replace('21', '17')],
  ['that is a link', () => symlinkSync(join(root, '../outside', UPDATE), join(root, UPDATE)) ?? UPDATE],
  [
    'whose executable lies elsewhere',
    () => {
      mkdirSync(join(root, UPDATE));
      symlinkSync(join(root, '../outside', UPDATE, 'bin'), join(root, UPDATE, 'bin'));
      return UPDATE;
    },
  ],
  ['that is none', () => 21],
])('ignores a pointer to a folder %s', async (_case, directory) => {
  // The folder outside holds a working runtime, so the links are refused for where they lead, not
  // for being broken.
  await fill('jdk-21', `../outside/${UPDATE}`);
  point(directory());
  expect(await findInstalledJava(root, 21)).toBe(join(root, `jdk-21/${JAVA}`));
});

test('lists every working runtime', async () => {
  expect(await listInstalledJavas(root)).toEqual([]);
  await fill('jdk-21');
  await writeJdk(join(root, 'jdk-8'), '1.8.0_472-b08');
  mkdirSync(join(root, 'jdk-17/bin'), { recursive: true });
  // The file exists and may be executed, but it reports no version, so the list leaves it out.
  writeFileSync(join(root, `jdk-17/${JAVA}`), 'damaged', { mode: 0o755 });
  expect((await listInstalledJavas(root)).sort((a, b) => a.version.localeCompare(b.version))).toEqual([
    { version: '1.8.0_472', path: join(root, `jdk-8/${JAVA}`) },
    { version: '21.0.5', path: join(root, `jdk-21/${JAVA}`) },
  ]);
});

// None of these files exist, so the path alone decides. `join` resolves `java/../jdk-21` to a
// folder beside the root.
test.each([
  ['java/jdk-21/bin/java', 21],
  ['java/jdk-17.0.2+8/Contents/Home/bin/java', 17],
  [`java/${UPDATE}/bin/java.exe`, 21],
  ['java/jdk-21x/bin/java', undefined],
  ['java/jdk-21/jre/bin/java', undefined],
  ['java/../jdk-21/bin/java', undefined],
  ['java-other/jdk-21/bin/java', undefined],
])('%s is a managed runtime of %s', async (path, major) => {
  expect(await managedMajorOf(root, join(dirname(root), path))).toBe(major);
  expect(await managedMajorOf(root, path)).toBeUndefined(); // a relative path could mean any file
});
