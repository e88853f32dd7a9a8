/*
 * Runs real uploads and downloads between two members' computers, each a process of its own,
 * against a backend and a web API that live in the test process. The processes start once and are
 * reused, while each test gets a new shared world and empty server folders. Tests change files on
 * disk, command a transfer, and compare the folders of both computers. `web.requests` shows what
 * was sent since it was last cleared, and `web.behave` sets the faults, which are reset after each
 * test.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { seconds } from '#node/durable';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { HostedBackend } from '../../../../../sandbox/backend';
import { addSharedWorld } from '../../../../../sandbox/backend/shared-world';
import { startStandIns } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../../../sandbox/zip';
import { buildComputer, Computer } from './testing/computers';

const place = mkdtempSync(join(tmpdir(), 'world-transfer-'));
const cloud = new HostedBackend();
const web = webApi(undefined, cloud);
const standIns = [cloud, web, connectivity()];
const [MARA, ILJA] = ['mara@example.org', 'ilja@example.org'] as const;
let program = '';
let mara: Computer;
let ilja: Computer;
let world = '';

beforeAll(() => startStandIns(...standIns));
beforeAll(async () => {
  program = await buildComputer();
  const start = (email: string) => new Computer(program, join(place, email), email).start();
  [mara, ilja] = await Promise.all([start(MARA), start(ILJA)]);
});
beforeEach(async () => {
  world = await addSharedWorld(cloud, MARA, ILJA);
  await Promise.all([mara.openWorld(world), ilja.openWorld(world)]);
  // Clears the log after the setup, so that `asked` and `sent` count only the requests of the test
  // itself.
  web.requests.length = 0;
});
afterEach(() => web.behave());
afterAll(async () => {
  // The computers are undefined if the setup failed before both had started.
  await Promise.all([mara?.kill(), ilja?.kill()]);
  for (const path of [place, program]) rmSync(path, { recursive: true, force: true });
});

function write({ folder }: Computer, files: Readonly<Record<string, string | Buffer>>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}

/** The content and the time of every file. */
function read({ folder }: Computer): Readonly<Record<string, string>> {
  // Latin-1 turns each byte into one character, so binary files are compared without loss. Times
  // are cut to whole milliseconds, and comparing two results therefore also checks that a download
  // restores the times.
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const paths = files.map((entry) => join(entry.parentPath, entry.name)).sort();
  return Object.fromEntries(
    paths.map((path) => [
      path.slice(folder.length + 1),
      `${readFileSync(path, 'latin1')} of ${Math.floor(statSync(path).mtimeMs)}`,
    ]),
  );
}

/**
 * Leaves out the times, for comparisons where only the content matters.
 */
const contents = (computer: Computer) =>
  Object.fromEntries(
    Object.entries(read(computer)).map(([path, text]) => [path, text.replace(/ of \d+$/, '')]),
  );

const asked = (name: string) => web.requests.filter(({ path }) => path.includes(name)).length;
/**
 * Counts attempts and not files, so a repeated upload of the same file would raise it.
 */
const sent = () => web.requests.filter(({ method }) => method === 'PUT').length;

/**
 * The mix covers different paths through the upload: an empty file, a region file far above the
 * limit for small files, a name that needs escaping in a URL, and a name of 248 characters, close
 * to the usual limit of 255.
 */
const WORLD = {
  'world/level.dat': 'first',
  'world/region/r.0.0.mca': Buffer.alloc(300_000, 'stone'),
  'world/data/größe #1 100%.dat': 'odd',
  'world/empty.dat': '',
  [`world/data/${'long'.repeat(62)}`]: 'the longest name',
  'plugins/own/config.yml': 'a: 1',
};

/** Gives both computers the first version. */
async function share(): Promise<void> {
  write(mara, WORLD);
  await mara.upload();
  await ilja.download();
  // Tests that start with this function count from zero after it.
  web.requests.length = 0;
}

it('transfers all changes, and only changes', async () => {
  await share();
  expect(read(ilja)).toEqual(read(mara));
  expect(Object.keys(read(ilja))).toHaveLength(6);

  write(ilja, { 'world/level.dat': 'second', 'world/new/deep.dat': 'new' });
  rmSync(join(ilja.folder, 'world/empty.dat'));
  expect(await ilja.upload()).toEqual({ hasChanges: true, skippedFiles: [] });
  // The two files that were written are sent. The deleted one travels only as a name in the post.
  expect(sent()).toBe(2);
  await mara.download();
  expect(read(mara)).toEqual(read(ilja));
  expect(contents(mara)).toMatchObject({ 'world/level.dat': 'second', 'world/new/deep.dat': 'new' });
  expect(contents(mara)).not.toHaveProperty(['world/empty.dat']);

  // A download must leave the notes of this computer in step with the cloud, or it would send the
  // received files back.
  expect(await mara.upload()).toEqual({ hasChanges: false, skippedFiles: [] });
  // A phase is reported many times, so the set keeps its first appearance, which also checks the
  // order.
  const phases = ilja.events.filter(({ direction }) => direction === 'upload').map(({ phase }) => phase);
  expect([...new Set(phases)]).toEqual(['starting', 'compressing', 'uploading', 'complete']);
  const storage = web.requests.filter(({ path }) => path.startsWith('/objects/'));
  // The member's credentials must not reach the storage, neither in uploads nor in downloads.
  expect(storage.filter(({ headers }) => headers.authorization)).toEqual([]);
});

it('lets a downloaded script of the server be executed', async () => {
  write(mara, { ...WORLD, 'run-server.sh': '#!/bin/sh' });
  await mara.upload();
  await ilja.download();
  // The file was written without execute bits, so they can only come from the download. Windows
  // has no such bits.
  expect(statSync(join(ilja.folder, 'run-server.sh')).mode & 0o111).toBe(
    process.platform === 'win32' ? 0 : 0o111,
  );
});

it('transfers many small files, and a small archive of a large file', async () => {
  const many = Array.from({ length: 900 }, (_, number) => [
    `world/data-${number % 9}/${number}`,
    `${number}`,
  ]);
  write(mara, { ...WORLD, ...Object.fromEntries(many), 'world/zeros.dat': Buffer.alloc(2_000_000) });
  await mara.upload();
  // More than 200 small files are packed in groups of 200, and each group asks for its addresses
  // at once. The roughly 905 small files here need five requests, and the large files add a few
  // more.
  expect(asked('presign-upload')).toBeLessThan(10);
  await ilja.download();
  expect(read(ilja)).toEqual(read(mara));

  // These three numbers leave a remainder of 1 when divided by 9, so they lie in the same folder,
  // which keeps its other files.
  for (const number of [1, 10, 19]) rmSync(join(mara.folder, `world/data-1/${number}`));
  // Replaces the 100 files of one folder, too few for groups, so this upload packs them one by
  // one. Many keep their size: "101" and "new" both have three bytes.
  write(
    mara,
    Object.fromEntries(many.filter((_, number) => number % 9 === 2).map(([path]) => [path, 'new'])),
  );
  await mara.upload();
  await ilja.download();
  expect(read(ilja)).toEqual(read(mara));
  expect(await mara.upload()).toMatchObject({ hasChanges: false });
});

it.runIf(canMount)('names the drive that is too small for the world', async () => {
  write(mara, WORLD);
  await mara.upload();
  // The region file alone has 300,000 bytes and cannot fit. `using` releases the small disk at the
  // end of the test, even when an expectation fails.
  using _disk = smallDisk(ilja.folder, '200k');
  await expect(ilja.download()).rejects.toThrow(`The drive of ${ilja.folder} is full`);
});

it('notices renamed files and worlds, although all files have the same time', async () => {
  // The files that later trade places have equal sizes: "diamonds" and "a stick." have eight
  // bytes, both level files five, and both region files 300,000. Size therefore cannot reveal the
  // change.
  write(mara, {
    ...WORLD,
    'world/playerdata/old.dat': 'diamonds',
    'world/playerdata/new.dat': 'a stick.',
    'second/level.dat': 'other',
    'second/region/r.0.0.mca': Buffer.alloc(300_000, 'sand!'),
  });
  await mara.upload();
  await ilja.download();
  const move = (from: string, to: string) => renameSync(join(mara.folder, from), join(mara.folder, to));
  // A rename keeps the modification time, so the file that is replaced here can match its
  // successor in both size and time.
  move('world/playerdata/old.dat', 'world/playerdata/new.dat');
  expect(await mara.upload()).toMatchObject({ hasChanges: true });
  await ilja.download();
  expect(read(ilja)).toEqual(read(mara));
  expect(contents(ilja)).toMatchObject({ 'world/playerdata/new.dat': 'diamonds' });

  // Swaps the two worlds by way of a third name. Afterwards each path exists as before but holds
  // the content of the other world.
  for (const [from, to] of [
    ['world', 'third'],
    ['second', 'world'],
    ['third', 'second'],
  ] as const) {
    move(from, to);
  }
  await mara.upload();
  await ilja.download();
  expect(read(ilja)).toEqual(read(mara));
  expect(contents(ilja)).toMatchObject({ 'world/level.dat': 'other', 'second/level.dat': 'first' });

  // A copy with the same content and time does not count as a change.
  const level = join(mara.folder, 'world/level.dat');
  // The copy is a new file on the disk. It gets the original's time in whole milliseconds.
  const { mtimeMs } = statSync(level);
  copyFileSync(level, `${level}.copy`);
  utimesSync(`${level}.copy`, seconds(Math.floor(mtimeMs)), seconds(Math.floor(mtimeMs)));
  move('world/level.dat.copy', 'world/level.dat');
  expect(await mara.upload()).toMatchObject({ hasChanges: false });
});

it('does not replace the shared world with a new one from an empty folder', async () => {
  write(mara, { 'world/castle.dat': 'a year' });
  await share();
  // Moving the folder away imitates a drive that is missing, after which a server would create a
  // fresh world in its place.
  const drive = `${mara.folder}-drive`;
  renameSync(mara.folder, drive);
  write(mara, { 'world/level.dat': 'new', 'world/region/r.0.0.mca': 'new', 'eula.txt': 'eula=true' });
  await expect(mara.upload()).rejects.toThrow('Next to nothing is left');
  expect(sent()).toBe(0);
  await ilja.download({ isForced: true });
  expect(contents(ilja)).toMatchObject({ 'world/level.dat': 'first', 'world/castle.dat': 'a year' });

  // With the real folder back, the next upload must work, so the refusal must not have spoiled the
  // notes about the last sync.
  rmSync(mara.folder, { recursive: true });
  renameSync(drive, mara.folder);
  write(mara, { 'world/level.dat': 'second' });
  expect(await mara.upload()).toMatchObject({ hasChanges: true });
});

it('does not delete a file for other members while the game is saving it', async () => {
  const players = Array.from({ length: 40 }, (_, index) => `world/playerdata/${index}.dat`);
  write(mara, Object.fromEntries(players.map((path) => [path, 'diamonds'])));
  await share();
  let isSaving = true;
  const aside = join(mara.folder, '.vezorivarive-saving');
  // Keeps moving one player file after another away for about three milliseconds. A listing of the
  // folder will often miss one, which must not be taken for a deletion.
  const saving = (async () => {
    while (isSaving) {
      for (const path of players) {
        await rename(join(mara.folder, path), aside);
        await new Promise((resolve) => setTimeout(resolve, 3));
        await rename(aside, join(mara.folder, path));
      }
    }
  })();
  try {
    for (const day of ['second', 'third', 'fourth']) {
      write(mara, { 'world/level.dat': day });
      await mara.upload();
    }
  } finally {
    // The loop has to finish its round, or a player file could still lie under the temporary name
    // when the folders are compared.
    isSaving = false;
    await saving;
  }
  await ilja.download();
  expect(contents(ilja)).toEqual(contents(mara));
});

it.runIf(process.platform === 'linux')(
  'reports files that cannot be uploaded, because their names are not valid text',
  async () => {
    write(mara, WORLD);
    // Linux accepts any bytes in a name. The single bytes F6 and E4 are not valid UTF-8 here, so
    // the paths are passed as buffers.
    const place = (name: string) => Buffer.from(join(mara.folder, name), 'latin1');
    mkdirSync(place('world/H\xf6fe'));
    for (const name of ['world/H\xf6fe/a.dat', 'world/H\xe4user.dat']) writeFileSync(place(name), 'old');
    // The valid files are still uploaded. A folder with an unreadable name is reported once, with
    // a slash at the end, instead of each file in it.
    expect(await mara.upload()).toEqual({
      hasChanges: true,
      skippedFiles: ['world/H\ufffdfe/', 'world/H\ufffduser.dat'],
    });
  },
);

it('downloads a world although some names in the cloud cannot be stored', async () => {
  await share();
  // In order: a path below a regular file, a file where a folder is, a name above 255 characters,
  // and a path of 5,001 characters.
  const bad = ['world/level.dat/x', 'world', `world/${'w'.repeat(300)}`, `${'deep/'.repeat(1000)}x`];
  for (const name of bad) {
    // The rows get a time one second after the world's latest upload, so the download meets them
    // as newer entries.
    await cloud.query(
      `insert into files (server_id, file_name, last_uploaded, size)
       select id, $2, last_uploaded + interval '1 second', 0 from multihost_servers where id = $1`,
      [world, name],
    );
  }
  expect(await ilja.download()).toEqual({ skippedFiles: [...bad].sort() });
  expect(contents(ilja)).toEqual(contents(mara));
});

it('never replaces a version that another member has uploaded meanwhile', async () => {
  await share();
  write(ilja, { 'world/level.dat': 'evening of Ilja' });
  write(mara, { 'world/level.dat': 'evening of Mara' });
  // The upload of the first computer waits here until the second has finished its own. The version
  // then changes after the files were sent but before the post, which the last version check must
  // notice.
  mara.onRoleAsked = () => ilja.upload();
  await expect(mara.upload()).rejects.toThrow();
  // A second attempt must fail as well, although it already starts with the newer version in the
  // cloud.
  await expect(mara.upload()).rejects.toThrow();
  // The message comes from the `confirm` callback of the computer's program, which refuses to
  // discard unsent changes.
  await expect(mara.download()).rejects.toThrow('Never sent: world/level.dat');
  expect(contents(mara)).toMatchObject({ 'world/level.dat': 'evening of Mara' });
  expect((await ilja.upload()).hasChanges).toBe(false);
});

// Each fault ends after one or two requests, so a single call of `upload` has to recover by
// itself. Where a request was carried out but not answered, repeating it must do no harm.
it.each([
  ['a busy storage', { route: 'PUT /objects/*', refuse: 503, times: 2 }],
  ['an expired upload address', { route: 'PUT /objects/*', refuse: 403, times: 1 }],
  ['a lost connection', { route: 'PUT /objects/*', refuse: 'connection', times: 2 }],
  ['a stored file without a response', { route: 'PUT /objects/*', unanswered: 'done', times: 1 }],
  ['an error of the web API', { route: 'POST /api/cloud/presign-upload', refuse: 500, times: 1 }],
  ['a post without a response', { route: 'POST /api/cloud/postsign-upload', unanswered: 'done', times: 1 }],
] as const)('uploads despite %s', async (_, behaviour) => {
  write(mara, WORLD);
  web.behave(behaviour);
  await mara.upload();
  await ilja.download();
  expect(read(ilja)).toEqual(read(mara));
});

it.each([
  ['an expired download address', { route: 'GET /objects/*', refuse: 403, times: 1 }],
  ['a busy storage', { route: 'GET /objects/*', refuse: 503, times: 2 }],
  ['a broken connection', { route: 'GET /objects/*', cutAfter: 20, times: 3 }],
] as const)('downloads despite %s', async (_, behaviour) => {
  write(mara, WORLD);
  await mara.upload();
  // The fault ends after a few requests, and the one download must still deliver complete files
  // with their original times.
  web.behave(behaviour);
  await ilja.download();
  expect(read(ilja)).toEqual(read(mara));
});

it('resolves a post without a response before the next upload', async () => {
  await share();
  write(mara, { 'world/level.dat': 'second' });
  for (const unanswered of ['done', 'late'] as const) {
    write(mara, { 'world/level.dat': unanswered });
    // Without `times` the fault lasts through all attempts of this upload, which then cannot know
    // whether its post took effect.
    web.behave({ route: 'POST /api/cloud/postsign-upload', unanswered });
    await expect(mara.upload()).rejects.toThrow('Everything was sent');
    web.behave();
    web.requests.length = 0;
    expect(await mara.upload()).toMatchObject({ hasChanges: false });
    // No file is sent again in either case. A post that took effect is recognised without
    // repeating it, while one that did not is posted once more.
    expect([sent(), asked('postsign')]).toEqual([0, unanswered === 'late' ? 1 : 0]);
  }
  // Whatever is carried out late must neither bring back an older version nor look like a new
  // change.
  await web.catchUp();
  expect((await mara.upload()).hasChanges).toBe(false);
  await ilja.download();
  expect(contents(ilja)).toMatchObject({ 'world/level.dat': 'late' });
});

it('downloads versions that the storage keeps as one archive', async () => {
  write(mara, WORLD);
  await mara.upload();
  // The timestamp of the post names the folder of this version in the storage.
  const [post] = web.requests.filter(({ path }) => path.endsWith('postsign-upload'));
  const { timestamp } = JSON.parse(post?.body.toString() ?? '{}');
  const archive = await zipOf({
    'world/level.dat': 'packed',
    '!world/region/r.0.0.mca': 'region',
    'other.txt': 'no',
    'xx/x': 'no',
  });
  // The ZIP library refuses unsafe names, which other programs have written.
  const rename = (from: string, to: string) => {
    // A ZIP archive holds each name twice, before the content and in the directory at its end, so
    // every occurrence is replaced. Old and new names have equal lengths, which keeps all offsets
    // in the archive valid.
    for (let at = archive.indexOf(from); at >= 0; at = archive.indexOf(from, at)) archive.write(to, at);
  };
  rename('!world', '/world');
  rename('xx/x', '../x');
  await web.objects?.put(`${world}/${timestamp}/delta.zip`, archive);
  // The archive must be found both without and with a row about it in the database.
  for (const isListed of [false, true]) {
    if (isListed) {
      await cloud.query(`insert into multihost_storage_blobs values ($1, 'delta_zip', $2)`, [
        world,
        timestamp,
      ]);
    }
    await ilja.download({ isForced: true });
    // The leading slash is dropped from the region file's name. The exact comparison also shows
    // that `other.txt`, which the version does not contain, was not unpacked.
    expect(contents(ilja)).toEqual({
      ...contents(mara),
      'world/level.dat': 'packed',
      'world/region/r.0.0.mca': 'region',
    });
  }
});

/**
 * Polls every millisecond, so that the interruption comes while the request is still held back.
 */
const untilAsked = (name: string) =>
  vi.waitFor(() => expect(asked(name)).toBeGreaterThan(0), { timeout: 20_000, interval: 1 });

it.each(['POST /api/cloud/presign-upload', 'PUT /objects/*', 'POST /api/cloud/postsign-upload'])(
  'keeps the cloud consistent after a crash or a cancellation at "%s"',
  async (route) => {
    await share();
    let newest = contents(ilja);
    for (const end of ['kill', 'cancel'] as const) {
      write(mara, { 'world/level.dat': end, 'world/region/r.0.0.mca': Buffer.alloc(200_000, end) });
      // Holding the request for a minute leaves time to end the upload at exactly this step.
      web.behave({ route, delayMs: 60_000 });
      web.requests.length = 0;
      // The handler is attached at once, because the rejection can arrive before the test awaits
      // it.
      const upload = mara.upload().catch((error: Error) => error.message);
      await untilAsked(route.replace(/^\w+ |\*/g, ''));
      await mara[end]();
      expect(await upload).toBe(end === 'kill' ? 'The process was killed' : 'Aborted');
      web.behave();
      if (end === 'kill') await mara.start();
      await ilja.download();
      // The interrupted version must stay invisible to other members until a complete upload has
      // posted it.
      expect(contents(ilja)).toEqual(newest);

      await mara.upload();
      await ilja.download();
      expect(read(ilja)).toEqual(read(mara));
      newest = contents(ilja);
      // The next upload also clears what a killed process left behind, so no packed files pile up.
      expect(readdirSync(join(mara.folder, '../user-data/vezorIvarive-uploads'))).toEqual([]);
    }
  },
);

it.each(['POST /api/cloud/presign-download', 'GET /objects/*'])(
  'keeps the folder unchanged after a crash or a cancellation at "%s"',
  async (route) => {
    await share();
    const before = read(ilja);
    write(mara, { 'world/level.dat': 'second', 'world/region/r.0.0.mca': 'new' });
    await mara.upload();
    for (const end of ['kill', 'cancel'] as const) {
      web.behave({ route, delayMs: 60_000 });
      web.requests.length = 0;
      const download = ilja.download().catch((error: Error) => error.message);
      await untilAsked(route.replace(/^\w+ |\*/g, ''));
      await ilja[end]();
      expect(await download).toBe(end === 'kill' ? 'The process was killed' : 'Aborted');
      // Allows additional files, but each earlier file must still have its old content and time.
      expect(read(ilja)).toMatchObject(before);
      web.behave();
      if (end === 'kill') await ilja.start();
    }
    await ilja.download();
    // The exact comparison shows that the interrupted attempts left no additional files in the
    // folder.
    expect(read(ilja)).toEqual(read(mara));
  },
);
