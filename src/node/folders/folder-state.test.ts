/*
 * Renaming a temporary folder imitates unplugging and reconnecting a drive; each step builds on
 * the disk state left by the one before, so their order matters.
 */
import { mkdir, mkdtemp, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { folderReturn, folderState } from './folder-state';

it('tells a deleted folder, an empty one and a disconnected drive apart, and notices its return', async () => {
  const root = await mkdtemp(join(tmpdir(), 'vezorivarive-state-'));
  onTestFinished(() => rm(root, { recursive: true }));
  const [drive, unplugged] = [join(root, 'drive'), join(root, 'unplugged')];
  const server = join(drive, 'harbour');
  await mkdir(server, { recursive: true });
  expect(await folderState(server)).toBe('empty');
  await writeFile(join(server, 'server.properties'), '');
  expect(await folderState(server)).toBe('filled');
  // The parent still exists and holds `harbour`, so this missing folder counts as deleted; below,
  // with the parent gone or empty, a missing folder is "away".
  expect(await folderState(join(drive, 'mill'))).toBe('deleted');

  await rename(drive, unplugged);
  expect(await folderState(server)).toBe('away');
  await mkdir(drive); // the place where a drive appears remains
  expect(await folderState(server)).toBe('away');

  // Not awaited yet, because the wait must start before the rename below brings the folder back.
  const back = folderReturn(server, undefined, 10);
  await rm(drive, { recursive: true });
  await rename(unplugged, drive);
  await back;
  expect(await folderState(server)).toBe('filled');
});
