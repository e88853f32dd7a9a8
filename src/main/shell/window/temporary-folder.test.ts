/*
 * Checks on real Linux folders when TMPDIR is replaced.
 */
import { expect, it, vi } from 'vitest';
import { withTemporaryFolder } from './temporary-folder';

it.runIf(process.platform === 'linux')('finds a writable temporary folder for the browser', async () => {
  expect(await withTemporaryFolder({ LANG: 'C' })).toEqual({ LANG: 'C' });
  // tmpdir() reads the process's own environment, not the argument, so this must be stubbed too.
  vi.stubEnv('TMPDIR', '/proc');
  const given = { TMPDIR: '/proc', XDG_RUNTIME_DIR: '/sys' };
  expect(await withTemporaryFolder(given)).toEqual({ ...given, TMPDIR: '/dev/shm' });
  vi.unstubAllEnvs();
});
