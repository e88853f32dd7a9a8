/*
 * Checks how failureOf turns a thrown value into a code with values, and how errorOf rebuilds an
 * error from such a pair. The table follows the order of the lookup: a failure that the error
 * carries, then its system code, then its cause. A value that matches none of these ends as
 * "unexpected", with its message as the detail.
 */
import { expect, it } from 'vitest';
import { errorOf, FailureError, failureOf } from './failure';
import { HttpError } from './http';

/**
 * The query must not reach the player: the detail expected for status 404 ends at "versions".
 */
const url = new URL('https://meta.fabricmc.net/v2/versions?key=secret');
const refused = { code: 'serviceRefuses', values: { service: 'meta.fabricmc.net', status: 503 } };
const readOnly = Object.assign(new Error('EROFS: read-only file system'), { code: 'EROFS', path: '/mnt/a' });
const locked = Object.assign(new Error('EBUSY: resource busy or locked'), { code: 'EBUSY', path: 'C:\\a' });
/**
 * The lookup needs the path and the "scandir" call together; an ENOENT without either would end as
 * "unexpected".
 */
const missing = Object.assign(new Error("ENOENT: no such file or directory, scandir '/mnt/a'"), {
  code: 'ENOENT',
  syscall: 'scandir',
  path: '/mnt/a',
});

/**
 * Creates a new error per row, because Object.assign changes its target: with a shared one, the
 * path of the second row would also turn the first into "driveFull".
 */
const full = () => Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });

it.each<[what: string, thrown: unknown, failure: object]>([
  ['one that says so', new FailureError('startCancelled'), { code: 'startCancelled', values: {} }],
  ['a service in trouble', new HttpError(url, 503, ''), refused],
  ['one behind another', new Error('No Java', { cause: new HttpError(url, 503, '') }), refused],
  ['a full disk', full(), { code: 'diskFull', values: {} }],
  [
    'a full drive',
    Object.assign(full(), { path: '/mnt/a' }),
    { code: 'driveFull', values: { folder: '/mnt/a' } },
  ],
  ['a file of another program', locked, { code: 'fileInUse', values: { path: 'C:\\a' } }],
  ['a missing folder', missing, { code: 'folderMissing', values: { folder: '/mnt/a' } }],
  ['a read-only drive', readOnly, { code: 'driveReadOnly', values: { path: '/mnt/a' } }],
  [
    'an address that is wrong',
    new HttpError(url, 404, ''),
    {
      code: 'unexpected',
      values: { detail: 'https://meta.fabricmc.net/v2/versions answered 404 Not Found' },
    },
  ],
  ['anything', 'no', { code: 'unexpected', values: { detail: 'no' } }],
])('finds the failure to show to the player for %s', (_what, thrown, failure) => {
  expect(failureOf(thrown)).toEqual(failure);
});

it('keeps the failure of another process with its cause', () => {
  const cause = new Error('below');
  const error = errorOf({ code: 'startCancelled', values: {} }, { cause });
  expect(error).toMatchObject({ message: 'Start cancelled', failure: { code: 'startCancelled' }, cause });
});
