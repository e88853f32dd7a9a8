/*
 * Writes, reads and removes secrets in the real password store, so it runs on Windows only and has
 * to remove what it wrote.
 */
import { expect, it } from 'vitest';
import { systemSecrets } from './secrets';

it.runIf(process.platform === 'win32')('keeps secrets in the password store of Windows', async () => {
  // The process id keeps simultaneous runs apart.
  const secrets = systemSecrets(`VezorIvarive test ${process.pid}`);
  expect(await secrets.read('Őri')).toBeUndefined();
  // Each letter takes two bytes, so a length counted in characters would cut the secret in half.
  await secrets.write('Őri', 'ő'.repeat(1000));
  await secrets.write('other', 'another one');
  expect(await secrets.read('Őri')).toBe('ő'.repeat(1000));
  await secrets.remove('Őri');
  await secrets.remove('Őri'); // there is nothing left to remove
  expect([await secrets.read('Őri'), await secrets.read('other')]).toEqual([undefined, 'another one']);
  await secrets.remove('other');
});
