/*
 * Runs the archive, ledger and JSON helpers against real files in the folders that `setUpJars`
 * provides. Archives are built on the spot with each file's name as its content, so the resulting
 * tree shows both where a file landed and where it came from. One test replaces `rename` for the
 * whole process and has to put it back before the next one runs.
 */
import {
  createWriteStream,
  promises as files,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { describe, expect, test } from 'vitest';
import { ZipFile } from 'yazl';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { extractZip, readFileChangeHistory, recordFileWrite, sameMtimeMs, writeJsonListFile } from '.';

const setup = setUpJars();

/**
 * Writes to the same `pack.zip` on each call, so a second call replaces the first archive.
 */
async function zipOf(...names: string[]): Promise<string> {
  const zip = new ZipFile();
  for (const name of names) {
    if (name.endsWith('/')) zip.addEmptyDirectory(name);
    else zip.addBuffer(Buffer.from(name), name);
  }
  zip.end();
  const file = join(setup.folder, 'pack.zip');
  await pipeline(zip.outputStream, createWriteStream(file));
  return file;
}

describe('an archive', () => {
  // In the first case the macOS entries do not stop `MyPack` from being redundant and are not
  // unpacked. In the second, two folders are skipped and `third` stays. In the third, the empty
  // folder `two` is enough to keep `one`.
  test.each([
    [
      ['MyPack/config/a.toml', 'MyPack/run.sh', '__MACOSX/x', '.DS_Store'],
      { 'config/a.toml': 'MyPack/config/a.toml', 'run.sh': 'MyPack/run.sh' },
    ],
    [['MyPack/inner/third/a.txt'], { 'third/a.txt': 'MyPack/inner/third/a.txt' }],
    [['one/a.txt', 'two/'], { 'one/a.txt': 'one/a.txt' }],
    [['one/a.txt', 'b.txt'], { 'one/a.txt': 'one/a.txt', 'b.txt': 'b.txt' }],
  ])('of %j is unpacked without redundant top folders', async (names, files) => {
    // An existing file stays unless the archive has the same path: only the first case replaces
    // `run.sh`.
    put(setup.serverDir, { 'run.sh': 'older' });
    const told: string[] = [];
    await extractZip(await zipOf(...names), setup.serverDir, { onFile: (name) => void told.push(name) });
    expect(tree(setup.serverDir)).toEqual({ 'run.sh': 'older', ...files });
    expect(told.sort()).toEqual(Object.keys(files).sort());
  });

  test('needs its space on the disk only once', async () => {
    const file = await zipOf('MyPack/a.txt');
    const { rename } = files;
    const moved: string[] = [];
    files.rename = async (from, to) => {
      moved.push(basename(String(to)));
      await rename(from, to);
    };
    // Passes the replacement on to modules that import `rename` by name; without this they would
    // keep calling the original.
    syncBuiltinESMExports();
    await extractZip(file, setup.serverDir).finally(() => {
      files.rename = rename;
      syncBuiltinESMExports();
    });
    // A single rename to the final name shows that the file is moved out of the scratch folder,
    // not copied.
    expect(moved).toEqual(['a.txt']);
  });

  test('keeps its top folder on request, and changes nothing when it is damaged', async () => {
    const file = await zipOf('MyPack/a.txt', 'MyPack/b.txt');
    const damaged = join(setup.folder, 'damaged.zip');
    const bytes = readFileSync(file);
    // The first `b.txt` ends the name in that entry's local header. Seven bytes on is two past its
    // five letters, inside the data of the second file, so `a.txt` stays intact and could be
    // unpacked before the error.
    bytes.write('X', bytes.indexOf('b.txt') + 7);
    writeFileSync(damaged, bytes);
    await expect(extractZip(damaged, setup.serverDir)).rejects.toThrow();
    expect(readdirSync(setup.serverDir)).toEqual([]);
    await extractZip(file, setup.serverDir, { stripRedundantTopLevel: false });
    expect(readdirSync(setup.serverDir)).toEqual(['MyPack']);
  });
});

test('a written file gets the time that the ledger contains', async () => {
  mkdirSync(join(setup.serverDir, 'mods'));
  const file = join(setup.serverDir, 'mods', 'a.jar');
  writeFileSync(file, '');
  // Fifty successive milliseconds reveal a conversion to seconds that loses one by rounding. The
  // fraction 0.7 is cut off.
  for (let time = 1_700_000_000_000; time < 1_700_000_000_050; time++) {
    const write = await recordFileWrite({ relPath: '\\mods\\a.jar', mtimeMs: time + 0.7 });
    expect(write).toEqual({ relPath: 'mods/a.jar', mtimeMs: time });
    expect(sameMtimeMs(statSync(file).mtimeMs, time)).toBe(true);
  }
  // A missing file is no error: the path and the current time still come back.
  expect(await recordFileWrite({ relPath: 'mods/none.jar' })).toMatchObject({ relPath: 'mods/none.jar' });
  expect(sameMtimeMs(undefined, undefined)).toBe(false);
});

test('the last entry of a file in the ledger counts', async () => {
  expect(await readFileChangeHistory(setup.serverDir)).toEqual(new Map());
  mkdirSync(join(setup.serverDir, 'vezorivarive'));
  // 10.9 becomes 10. Both spellings of `b.jar` are one key, so the deletion removes it. `c.jar` is
  // written again after its deletion and ends at 31. `d.jar` has no time and is left out.
  const lines = [
    { relPath: 'mods/a.jar', type: 'write', mtimeMs: 10.9 },
    { relPath: '/mods\\b.jar', mtimeMs: 20 },
    { relPath: 'mods/b.jar', deleted: true },
    { relPath: 'mods/c.jar', mtimeMs: 30 },
    { relPath: 'mods/c.jar', type: 'delete' },
    { relPath: 'mods/c.jar', mtimeMs: 31 },
    { relPath: 'mods/d.jar' },
    { version: 1 },
    null,
  ].map((line) => JSON.stringify(line));
  // The carriage returns stay after the split at line feeds, and JSON accepts them as blanks. The
  // empty line and the cut one do not parse and are skipped.
  writeFileSync(
    join(setup.serverDir, 'vezorivarive', 'file-change-history.jsonl'),
    [...lines, '', '{"relPath":"cut o'].join('\r\n'),
  );
  expect(Object.fromEntries(await readFileChangeHistory(setup.serverDir))).toEqual({
    'mods/a.jar': 10,
    'mods/c.jar': 31,
  });
});

test('a list is written only to an existing folder', async () => {
  await writeJsonListFile(join(setup.serverDir, 'ops.json'), [{ name: 'Mara' }]);
  expect(readFileSync(join(setup.serverDir, 'ops.json'), 'utf8')).toBe('[\n  {\n    "name": "Mara"\n  }\n]');
  await expect(writeJsonListFile(join(setup.serverDir, 'none', 'ops.json'), [])).rejects.toThrow('ENOENT');
});
