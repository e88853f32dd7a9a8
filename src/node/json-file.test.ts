/*
 * Tests `JsonFile` with lists of numbers in a real temporary folder. `open` creates a new instance
 * for the same path, so a test can check what is stored on disk apart from what an earlier
 * instance knows.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { JsonFile } from './json-file';

let folder = '';
let path = '';
const open = () =>
  new JsonFile<readonly number[]>(path, {
    parse: (read) => (Array.isArray(read) ? read : undefined),
    initial: () => [],
  });

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = await mkdtemp(join(tmpdir(), 'vezorivarive-json-'));
  path = join(folder, 'numbers.json');
  // Vitest runs a function returned by `beforeEach` as cleanup after the test.
  return () => rm(folder, { recursive: true });
});

it('keeps all of many parallel changes', async () => {
  const file = open();
  expect(await file.read()).toEqual([]);
  // All 30 updates are requested before the first one ends. Without the queue, several would start
  // from the same list and overwrite each other's number.
  await Promise.all(Array.from({ length: 30 }, (_, n) => file.update((stored) => [...stored, n])));
  expect(await open().read()).toEqual(Array.from({ length: 30 }, (_, n) => n));
});

it('continues after a failed change', async () => {
  const file = open();
  await file.write([1]);
  const failing = file.update(() => {
    throw new Error('no');
  });
  await expect(failing).rejects.toThrow('no');
  expect(await file.update((stored) => [...stored, 2])).toEqual([1, 2]);
});

it('accepts a byte order mark', async () => {
  await writeFile(path, '\uFEFF[1]');
  expect(await open().read()).toEqual([1]);
});

it.each(['', '[1, 2', '{"other":"thing"}'])(
  'renames a file with %j before it stores a new value',
  async (damaged) => {
    // Each pass needs a new instance, because one that has already written skips the check before
    // `write`.
    for (const use of [(file: ReturnType<typeof open>) => file.write([1]), () => open().read()]) {
      await writeFile(path, damaged);
      await use(open());
      const aside = (await readdir(folder)).filter((name) => name.startsWith('numbers.json.damaged-'));
      expect(aside).toHaveLength(1);
      expect(await readFile(join(folder, aside[0] ?? ''), 'utf8')).toBe(damaged);
      await rm(join(folder, aside[0] ?? ''));
    }
  },
);

it('does not treat an unreadable file as empty', async () => {
  // A folder at this path makes reading fail with a code other than ENOENT.
  await mkdir(path);
  await expect(open().update((stored) => [...stored, 1])).rejects.toMatchObject({ code: 'EISDIR' });
});
