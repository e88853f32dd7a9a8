/*
 * Runs copyTree and removeTree on real temporary folders and compares what is on the disk
 * afterwards. Before each test a small server folder is built, with links that stay inside, lead
 * outside, lead nowhere or form a circle. Several tests change the source or delete the same tree
 * while the work is still running, so they depend on timing as well as on content.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { replaceFile } from '../safe-file';
import { type CopyOptions, copyTree } from './copy';
import { removeTree } from './remove';
import { filesIn as contentOf, putFiles } from './testing/files';
import { walkTree } from './tree';

/** The contents of files and the targets of links. Links are not followed, because one of them forms a circle. */
async function filesIn(folder: string): Promise<Record<string, string>> {
  const found: Record<string, string> = {};
  // Folders get no entry of their own, so an empty folder in a copy goes unnoticed here.
  for await (const { name, kind } of walkTree(folder, () => false)) {
    const path = join(folder, name);
    if (kind === 'link') found[name] = `-> ${readlinkSync(path)}`;
    if (kind === 'file') found[name] = readFileSync(path, 'utf8');
  }
  return found;
}

let home: string;
const place = (...path: readonly string[]) => join(home, ...path);

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The copy resolves its source with realpath, so the expected link targets match only if the
  // temporary folder is resolved too; on macOS it lies behind a link.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-copy-')));
  putFiles(home, {
    'disk/region/r.0.0.mca': 'far',
    'server/world/level.dat': 'near',
    'server/start.sh': '#!',
  });
  // Relative texts count from the folder of the link: "round" leads from the server folder to its
  // parent, which contains the server again.
  const links = {
    near: 'world/level.dat',
    'world/near': place('server', 'start.sh'),
    far: place('disk', 'region'),
    'world/file': '../../disk/region/r.0.0.mca',
    nowhere: '../gone',
    'nowhere near': 'world/gone',
    round: '..',
  };
  for (const [name, text] of Object.entries(links)) symlinkSync(text, place('server', name));
});
afterEach(() => rmSync(home, { recursive: true }));

/**
 * Links that stay inside are the same for each option. "world/near" was created with an absolute
 * target and must become relative, or the copy would point back into its source.
 */
const NEAR = { near: '-> world/level.dat', 'world/near': '-> ../start.sh', 'nowhere near': '-> world/gone' };

// With "follow", "round" is missing because its target contains the copied folder, and "nowhere"
// stays a link because there is nothing to copy. With "keep", relative targets become absolute, so
// they still hold when the copy lies elsewhere.
it.each<[CopyOptions['outerLinks'], () => Record<string, unknown>]>([
  ['leave out', () => ({})],
  [
    'follow',
    () => ({
      'far/r.0.0.mca': 'far',
      'world/file': 'far',
      nowhere: `-> ${place('gone')}`,
    }),
  ],
  [
    'keep',
    () => ({
      far: `-> ${place('disk', 'region')}`,
      'world/file': `-> ${place('disk', 'region', 'r.0.0.mca')}`,
      nowhere: `-> ${place('gone')}`,
      round: `-> ${home}`,
    }),
  ],
])('handles links to the outside with the option "%s"', async (outerLinks, outer) => {
  await copyTree(place('server'), place('copy'), { outerLinks });
  expect(await filesIn(place('copy'))).toEqual({
    'world/level.dat': 'near',
    'start.sh': '#!',
    ...NEAR,
    ...outer(),
  });
});

it('keeps permissions and times, also of folders, and skips pipes', async () => {
  execFileSync('mkfifo', [place('server', 'pipe')]);
  chmodSync(place('server', 'start.sh'), 0o700);
  for (const [name, mode] of [
    ['world', 0o750],
    ['', 0o700],
  ] as const) {
    chmodSync(place('server', name), mode);
    // Comes after the pipe is created, since a new entry would change the time of its folder
    // again. The value is in seconds, so 1e9 appears below as 1e12 milliseconds.
    utimesSync(place('server', name), 1e9, 1e9);
  }
  // The target exists already, so its own mode and times would stay as they are without
  // isNewTarget.
  mkdirSync(place('begun'));
  await copyTree(place('server'), place('begun'), { isNewTarget: true });
  const seen = ['', 'world', 'start.sh'].map((name) => {
    const { mode, mtimeMs } = statSync(place('begun', name));
    return [(mode & 0o777).toString(8), mtimeMs];
  });
  expect(seen).toEqual([
    ['700', 1e12],
    ['750', 1e12],
    ['700', statSync(place('server', 'start.sh')).mtimeMs],
  ]);
});

it('writes through no link in the target folder', async () => {
  writeFileSync(place('private'), 'mine');
  mkdirSync(place('copy'));
  // Copying onto this link would overwrite the private file. In an existing target the old entry
  // is removed first, so a plain file takes its place.
  symlinkSync(place('private'), place('copy', 'start.sh'));
  await copyTree(place('server'), place('copy'));
  expect(await filesIn(home)).toMatchObject({
    private: 'mine',
    'copy/start.sh': '#!',
  });
});

it('copies a folder whose files are being replaced and deleted', async () => {
  let isWriting = true;
  const settings = place('server', 'server.properties');
  const replace = async () => {
    while (isWriting) await replaceFile(settings, 'motd=new', { skipsFlush: true });
  };
  const createAndDelete = async () => {
    for (let count = 0; isWriting; count++) {
      const cache = place('server', `cache ${count}`);
      await mkdir(cache);
      await writeFile(join(cache, 'log'), '');
      await rm(cache, { recursive: true });
    }
  };
  const written = Promise.all([replace(), createAndDelete()]);
  try {
    // There is no expectation on the content: the test passes when none of the 60 copies throws
    // although names vanish between listing and copying.
    for (let count = 0; count < 60; count++) {
      await copyTree(place('server'), place(`copy ${count}`), { outerLinks: 'keep' });
    }
  } finally {
    // Also stops the writers when a copy fails, and waits for them, so that they do not write into
    // the folder while it is being cleaned up.
    isWriting = false;
    await written;
  }
});

it('fails when a whole linked folder disappears during the copy', async () => {
  // So many files keep the copy busy long enough for the rename to fall into the middle of it.
  const many = Array.from({ length: 5000 }, (_, number) => [`r.${number}.mca`, 'chunk']);
  putFiles(place('disk', 'region'), Object.fromEntries(many));
  const copying = copyTree(place('server'), place('copy'), { outerLinks: 'follow' });
  // The target folder is created only after the linked folder has been listed, so from here on the
  // copy knows the names that are about to vanish.
  await vi.waitFor(() => expect(existsSync(place('copy', 'far'))).toBe(true), { interval: 1 });
  // A single missing file would be left out, but here the linked folder itself is gone, so the
  // copy must fail instead of ending incomplete.
  renameSync(place('disk'), place('disconnected'));
  await expect(copying).rejects.toThrow('ENOENT');
});

it('copies and deletes many small files like a few', async () => {
  // Spreads 100 files over each of seven folders, from an empty one for number 0 to 2097 bytes for
  // number 699.
  const many = Object.fromEntries(
    Array.from({ length: 700 }, (_, number) => [
      `data/${number % 7}/${number}.json`,
      `${number}`.repeat(number),
    ]),
  );
  putFiles(place('many'), { ...many, 'data/0/large.mca': Buffer.alloc(3_000_000, 'chunk') });
  chmodSync(place('many', 'data/3/689.json'), 0o640);
  symlinkSync('../1', place('many', 'data/6/link'));
  // The single byte E4 is not valid UTF-8, so this name can be reached only as a buffer, not as a
  // string.
  const written = Buffer.from(place('many', 'data/6/H\xe4user'), 'latin1');
  if (process.platform === 'linux') writeFileSync(written, 'houses');
  await copyTree(place('many'), place('again'), { isDurable: true });
  if (process.platform === 'linux') {
    expect(readFileSync(Buffer.from(place('again', 'data/6/H\xe4user'), 'latin1'), 'utf8')).toBe('houses');
    // Removed from both sides before the comparison below, which works with names as strings.
    for (const folder of ['many', 'again']) rmSync(Buffer.from(place(folder, 'data/6/H\xe4user'), 'latin1'));
  }
  expect(contentOf(place('again'))).toEqual(contentOf(place('many')));
  // Without write permission on the folder, an ordinary user cannot delete its entries, so
  // removeTree has to cope with that.
  chmodSync(place('again', 'data/5'), 0o500);
  await removeTree(place('again'));
  expect(existsSync(place('again'))).toBe(false);
});

it('deletes a folder while other programs delete parts of it', async () => {
  const numbers = Array.from({ length: 800 }, (_, number) => number);
  putFiles(place('many'), Object.fromEntries(numbers.map((number) => [`${number % 100}/a/${number}`, ''])));
  // The removals start 15 ms apart and overlap, so one may find entries that another has just
  // deleted. Promise.all fails if any of them treats that as an error.
  const removals = [0, 15, 30, 45, 60].map((ms) => sleep(ms).then(() => removeTree(place('many'))));
  await Promise.all(removals);
  expect(existsSync(place('many'))).toBe(false);
});
