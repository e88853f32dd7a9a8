import { mkdtempSync, rmSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ZipReader } from '#node/zip-reader';
import { readBackupDirectory } from './directory';
import { packBlock, ZipWriter } from './zip-writer';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zip-writer-'));
  path = join(folder, 'a.zip');
});
afterEach(() => rmSync(folder, { recursive: true }));

const about = (name: string, maxSize = 10) => ({
  name,
  maxSize,
  mode: 0o640,
  modifiedAt: new Date(2025, 3, 5),
});

test('more files than the old format can count', async () => {
  const zip = await ZipWriter.create(path);
  const block = await packBlock(Buffer.from('tile'));
  for (let number = 0; number < 70_000; number++) {
    zip.begin(about(`tiles/${number}.png`));
    await zip.write(block);
    zip.finish();
  }
  await zip.end();
  await zip.close();
  const { entries, rights } = await readBackupDirectory(path);
  expect([entries, rights.get('tiles/69999.png')]).toEqual([70_000, 0o640]);
});

const MANY = 64 * 1024 * 1024;

/** A file that takes no space for long runs of nothing. */
async function openSparse() {
  const file = await open(path, 'wx+');
  let size = 0;
  return {
    async appendFile(bytes: Buffer) {
      if (bytes.length < MANY) await file.write(bytes, 0, bytes.length, size);
      size += bytes.length;
    },
    read: file.read.bind(file),
    sync: () => file.truncate(size),
    close: () => file.close(),
  };
}

test.each([
  { what: 'a file of more than 4 GB', isPackedWell: true },
  { what: 'an archive of more than 4 GB', isPackedWell: false },
])('$what, and another file behind it', async ({ isPackedWell }) => {
  const zip = new ZipWriter((await openSparse()) as unknown as FileHandle);
  const nothing = Buffer.alloc(MANY);
  const block = isPackedWell ? await packBlock(nothing) : { content: nothing, packed: nothing };
  zip.begin(about('big', 65 * MANY));
  for (let number = 0; number < 65; number++) await zip.write(block);
  zip.finish();
  zip.begin(about('small'));
  await zip.write(await packBlock(Buffer.from('here')));
  zip.finish();
  await zip.end();
  await zip.close();
  const reader = await ZipReader.open(path);
  const [big, small] = reader.entries;
  expect(big?.size).toBe(65 * MANY);
  expect(small && (await reader.read(small)).toString()).toBe('here');
  reader.close();
});
