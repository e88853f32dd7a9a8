/*
 * Runs checkPlaceForServer against a real temporary folder, with only mkdtemp and statfs of
 * node:fs/promises replaced. The shared drive object steers both replacements, and beforeEach
 * resets it so that no test inherits a refusal or low space from the one before. The other file
 * functions stay real, so the search for an existing parent happens on the actual disk.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import type * as Files from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { checkPlaceForServer } from './new-server-place';

/** Simulates errors, because tests run as root and with enough disk space. */
const drive = vi.hoisted(() => ({ freeMb: 0, refusal: '' }));
vi.mock('node:fs/promises', async (original) => ({
  ...(await original<typeof Files>()),
  mkdtemp: async (path: string) => {
    if (drive.refusal) throw Object.assign(new Error('refused'), { code: drive.refusal, path });
    return (await original<typeof Files>()).mkdtemp(path);
  },
  // Blocks of 1024 bytes make the numbers come out exactly: 300 MB become 307200 blocks, from
  // which the check computes 300 again.
  statfs: async () => ({ bsize: 1024, bavail: drive.freeMb * 1024 }),
}));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'place-'));
  Object.assign(drive, { freeMb: 5000, refusal: '' });
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

it('accepts a folder that does not exist yet', async () => {
  await expect(checkPlaceForServer(join(folder, 'games', 'servers'))).resolves.toBeUndefined();
  // The trial folder is created in the nearest existing parent, which is this one. It must be gone
  // afterwards, and "games" must not have been created.
  expect(readdirSync(folder)).toEqual([]);
});

it('refuses a folder that cannot be created or that the server cannot open', async () => {
  writeFileSync(join(folder, 'file'), '');
  const refused = (path: string, type?: string) =>
    expect(checkPlaceForServer(join(folder, path), type)).rejects;
  // On Linux, stat below a file fails with ENOTDIR instead of ENOENT, so the search stops at this
  // path and mkdtemp fails there.
  await refused('file/servers').toMatchObject({ failure: { code: 'folderMissing' } });
  await refused('games🎮').toMatchObject({ failure: { code: 'folderNotForJava' } });
  await refused('games+', 'paper').toMatchObject({ failure: { code: 'folderNotForPaper' } });
  await expect(checkPlaceForServer(join(folder, 'games+'), 'vanilla')).resolves.toBeUndefined();
});

it.each([
  ['EACCES', 5000, 'folderNotWritable'],
  ['EPERM', 5000, 'folderNotWritable'],
  ['', 300, 'folderWithoutRoom'],
])('refuses a folder after the error "%s" or with %i MB of free space', async (refusal, freeMb, code) => {
  Object.assign(drive, { refusal, freeMb });
  await expect(checkPlaceForServer(folder)).rejects.toMatchObject({ failure: { code } });
});
