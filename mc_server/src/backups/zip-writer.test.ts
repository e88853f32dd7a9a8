/*
 * Checks `ZipWriter` at the limits of the 32-bit and 16-bit ZIP fields by writing real archives to
 * a temporary folder and reading them back through separate readers. The writer needs a fixed
 * order of calls: `begin`, `write` and `finish` for an entry, then `end` and `close` for the
 * archive.
 */
import { mkdtempSync, rmSync, truncateSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ZipReader } from '#node/zip-reader';
import { readBackupDirectory } from './directory';
import { compressBlock, ZipWriter } from './zip-writer';

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zip-writer-'));
  path = join(folder, 'a.zip');
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * The default `maxSize` of 10 covers the four-byte contents used here; the big entry has to pass
 * its real size.
 */
const about = (name: string, maxSize = 10) => ({
  name,
  maxSize,
  mode: 0o640,
  modifiedAt: new Date(2025, 3, 5),
});

test('writes more files than the old format supports', async () => {
  const zip = await ZipWriter.create(path);
  const block = await compressBlock(Buffer.from('tile'));
  // An entry count has 16 bits in the old format, at most 65,535, so 70,000 entries force the
  // ZIP64 end records.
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

test('writes a file of more than 4 GB, and another one after it', async () => {
  const beginning = await ZipWriter.create(path);
  const block = await compressBlock(Buffer.alloc(64 * 1024 * 1024));
  // 65 blocks of 64 MiB are 4,362,076,160 bytes, just above the 32-bit maximum of 4,294,967,295,
  // so the entry gets 64-bit sizes.
  beginning.begin(about('big', 65 * block.content.length));
  for (let number = 0; number < 65; number++) await beginning.write(block);
  beginning.finish();
  await beginning.end();
  await beginning.close();
  const big = await ZipReader.open(path);
  expect(big.entries).toMatchObject([{ path: 'big', size: 65 * block.content.length }]);
  big.close();

  truncateSync(path, 5_000_000_000); // sparse, so it takes no disk space
  // Starting at 5,000,000,000 puts the entry's offset above 32 bits, and the writer's final check
  // reads from there instead of from byte 0.
  const zip = new ZipWriter(await open(path, 'a+'), 5_000_000_000);
  zip.begin(about('far'));
  await zip.write(await compressBlock(Buffer.from('here')));
  zip.finish();
  await zip.end();
  await zip.close();
  const reader = await ZipReader.open(path);
  const [far] = reader.entries;
  expect(far && (await reader.read(far)).toString()).toBe('here');
  reader.close();
});
