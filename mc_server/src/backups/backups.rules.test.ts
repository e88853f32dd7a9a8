import { expect, test } from 'vitest';
import { formatBackupSize } from '#node/backup-files';
import { isKept, isLeftOut } from './exclusions';
import { parseSavedLengths } from './save-barrier';

test.each([
  [0, '0 B'],
  [500, '500 B'],
  [1536, '1.5 KB'],
  [1_048_575, '1024 KB'],
  [1024 ** 3, '1 GB'],
  [3.25 * 1024 ** 4, '3.3 TB'],
])('a size of %d', (bytes, text) => expect(formatBackupSize(bytes)).toBe(text));

test.each([
  // path, stays out of backups, stays as it is in a restore
  ['logs/', true, true],
  ['plugins/X/logs/', true, true],
  ['logs', false, false],
  ['world/catalogs/', false, false],
  ['hs_err_pid12.log', true, true],
  ['old.log.gz', true, true],
  ['my.logic', false, false],
  ['backup-1-manual.zip', true, true],
  ['backup-1.zip', false, false],
  ['session.lock', true, true],
  ['world/session.lock', true, false],
  ['world/.DS_Store', true, false],
  ['worlds/Bedrock level/db/000005.log', false, false],
  ['worlds/Bedrock level/latest.log', true, true],
])('%s', (path, leftOut, kept) => expect([isLeftOut(path), isKept(path)]).toEqual([leftOut, kept]));

test('reads the list of a Bedrock server, and only a whole one', () => {
  const list =
    'Data saved. Files are now ready to be copied.\r\nA: b, c/db/000050.ldb:1281520, A: b, c/level.dat:0';
  expect(parseSavedLengths(list)).toBeUndefined();
  expect(parseSavedLengths(`Saving...\r\n${list}\r\n`)).toEqual(
    new Map([
      ['worlds/A: b, c/db/000050.ldb', 1_281_520],
      ['worlds/A: b, c/level.dat', 0],
    ]),
  );
});
