/*
 * Simulates members' computers that share one world through a cloud in memory, and runs the real
 * listing, planning, merging and recording on temporary folders. An upload lists the folder, plans
 * against the cloud and the note, stores the contents, notes the pending post, changes the cloud
 * and then records the new version. A download plans, fetches into a target folder and merges.
 * Each step reads what earlier ones left in the folder, the note or the cloud, so the order
 * matters. Further tests cover a crash, links, exact file times and folders that must be refused.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { seconds } from '#node/durable';
import { filesIn, putFiles } from '#node/folders/testing/files';
import {
  type CloudFileRow,
  checkTimesAreKept,
  type DownloadPlanOptions,
  establishLedger,
  folderHashOf,
  hasChanges,
  listForUpload,
  listWorld,
  markPreparedAgain,
  mergeWorld,
  missingPreparedFiles,
  nextBatchMs,
  noteMadeFiles,
  pendingPostFor,
  planDownload,
  planUpload,
  preferLocalCopy,
  readCloudWorld,
  recordUpload,
  resolveInterruptedMerge,
  sharedFilesOf,
  WorldNotes,
} from '.';
import { stamp } from './file-times';

const root = mkdtempSync(join(tmpdir(), 'vezorivarive-world-files-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const isSharedFile = sharedFilesOf({ serverType: 'fabric' });

/** The data of the backend and the storage. */
class Cloud {
  rows: CloudFileRow[] = [];
  lastUploaded?: string;
  hash?: string;
  /**
   * Keyed by path and version, as in "world/level.dat 1700000000000", so a later upload never
   * overwrites the content that an older row refers to.
   */
  readonly objects = new Map<string, Buffer>();

  read = () => readCloudWorld(this.rows, this.lastUploaded);
}

class Computer {
  readonly folder: string;
  readonly note;

  constructor(
    name: string,
    readonly cloud: Cloud,
  ) {
    this.folder = join(root, name, 'castle');
    mkdirSync(this.folder, { recursive: true });
    this.note = new WorldNotes(join(root, name)).of('server/1');
  }

  put = (files: Readonly<Record<string, string>>) => {
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(join(this.folder, path)), { recursive: true });
      writeFileSync(join(this.folder, path), content);
      // File systems use a coarse clock, so this file could otherwise get the time of an upload just before.
      const time = seconds(Date.now() + 1);
      utimesSync(join(this.folder, path), time, time);
    }
  };

  /** Creates files like the preparation of a server that was never on this computer. */
  async prepare(files: Readonly<Record<string, string>>): Promise<void> {
    // Listed before the files exist, so that the two listings differ by exactly what the
    // preparation made.
    const before = await listWorld(this.folder, isSharedFile);
    this.put(files);
    await noteMadeFiles(this.note, before, await listWorld(this.folder, isSharedFile));
  }

  /** `meanwhile` runs during the upload. Returns the uploaded paths, and the deleted ones with a minus sign. */
  async upload(meanwhile = () => {}): Promise<readonly string[]> {
    const { cloud, folder, note } = this;
    const lists = {
      cloud: cloud.read(),
      local: await listForUpload(folder, isSharedFile, note),
      note: await note.read(),
      isSharedFile,
    };
    const plan = planUpload(lists);
    if (!hasChanges(plan)) return [];
    const ms = nextBatchMs(lists.cloud);
    // Contents are read before `meanwhile` runs, so the cloud gets the state that was planned even
    // if the file on disk changes right afterwards.
    for (const path of plan.send.keys()) cloud.objects.set(`${path} ${ms}`, readFileSync(join(folder, path)));
    meanwhile();
    // The post must be in the note before `recordUpload` runs, which takes version, files and sent
    // states from there and returns without doing anything if there is no post.
    const post = await pendingPostFor(plan, ms, {});
    await note.update((stored) => ({ ...stored, post }));
    const last_uploaded = new Date(ms).toISOString();
    const gone = plan.deletions.map(({ relative_path }) => relative_path);
    // Only deleted paths lose their rows. A path that is sent again gets a further row with a
    // later time, and its earlier row stays in the list.
    cloud.rows = [
      ...cloud.rows.filter(({ file_name }) => !gone.includes(file_name)),
      ...[...plan.send].map(([file_name, { size }]) => ({ file_name, last_uploaded, size })),
    ];
    cloud.lastUploaded = last_uploaded;
    // Computed from the listing and note taken before the upload, plus the plan. The tests compare
    // it with `hash()`, which lists the folder anew, so both ways must lead to the same value.
    cloud.hash = await folderHashOf(lists.local, lists.note, { plan, ms });
    await recordUpload(folder, note);
    // A minus sign sorts before letters, so deletions come first in the expected lists.
    return [...plan.send.keys(), ...gone.map((path) => `-${path}`)].sort();
  }

  async download(options?: DownloadPlanOptions) {
    const { cloud, folder, note } = this;
    const lists = {
      cloud: cloud.read(),
      local: await listWorld(folder, isSharedFile),
      note: await note.read(),
      isSharedFile,
    };
    const plan = planDownload(lists, options);
    const merged = await mergeWorld({
      lists,
      options,
      plan,
      note,
      // Empty files are not fetched, so the merge has to create them itself. "world/empty.dat" in
      // the first test depends on that.
      fetch: async (target) => {
        for (const { path, ms, isEmpty } of plan.fetch) {
          if (isEmpty) continue;
          mkdirSync(dirname(join(target, path)), { recursive: true });
          writeFileSync(join(target, path), cloud.objects.get(`${path} ${ms}`) ?? '');
        }
      },
    });
    return { plan, ...merged };
  }

  hash = async () => folderHashOf(await listWorld(this.folder, isSharedFile), await this.note.read());
  /**
   * Leaves out files that are not shared, such as "server.jar". Each value starts with the content
   * and ends with the modification time in milliseconds, so comparing two computers also compares
   * their times.
   */
  files = () =>
    Object.fromEntries(Object.entries(filesIn(this.folder)).filter(([path]) => isSharedFile(path)));
}

it('two computers host one world in turns', async () => {
  const cloud = new Cloud();
  const ann = new Computer('ann', cloud);
  // Neither "server.jar" nor "eula.txt" is in the first upload: the rules exclude the former, and
  // the ledger lists the latter as a file that every preparation creates.
  const prepared = { 'eula.txt': 'eula=true', 'config/loader.toml': 'a=1', 'server.jar': 'jar' };
  ann.put({ ...prepared, 'mods/own.jar': 'lantern' });
  utimesSync(join(ann.folder, 'config/loader.toml'), 4e9, 4e9); // from an archive with a wrong date
  const ledger = await establishLedger(ann.folder, { serverType: 'fabric' });
  expect([...ledger.paths].sort()).toEqual(['eula.txt']); // config/ may contain files that the user added
  expect(await establishLedger(ann.folder, { serverType: 'fabric' })).toEqual(ledger);
  ann.put({ 'world/level.dat': 'day 1', 'world/region/r.0.0.mca': 'hut', 'world/empty.dat': '' });

  const LEDGER = 'vezorivarive/file-change-history.jsonl';
  const first = [
    'config/loader.toml',
    'mods/own.jar',
    LEDGER,
    'world/empty.dat',
    'world/level.dat',
    'world/region/r.0.0.mca',
  ];
  // The game saves during the first upload.
  expect(await ann.upload(() => ann.put({ 'world/level.dat': 'day 2' }))).toEqual(first);
  // "day 2" was saved during the upload of "day 1". Recording leaves such a file without the new
  // version's time, so it alone still counts as changed, and the third upload finds nothing.
  expect(await ann.upload()).toEqual(['world/level.dat']);
  expect(await ann.upload()).toEqual([]);
  expect(await ann.hash()).toBe(cloud.hash);

  // Ben's own preparation has created the same files, and a world.
  const ben = new Computer('ben', cloud);
  const world = { 'world/level.dat': 'other', 'world/region/r.5.5.mca': 'other' };
  await ben.prepare({ ...prepared, 'run.sh': 'java', ...world });
  const joined = await ben.download();
  // Everything that the download replaces here came from Ben's preparation, so no copy of unsent
  // work is made, although his "world/level.dat" differed.
  expect(joined.unsentCopy).toBeUndefined();
  // The script exists only on Ben's computer. The download keeps it, and the upload below does not
  // send it either.
  const { 'run.sh': _script, ...same } = ben.files();
  expect(same).toEqual({ ...ann.files(), 'eula.txt': `eula=true 644 ${ledger.baselineMs}` });
  expect(await ben.hash()).toBe(cloud.hash);
  expect(await ben.upload()).toEqual([]);

  // Ben plays, edits a prepared file, empties another file and deletes a third.
  ben.put({ 'eula.txt': 'eula=true # yes', 'world/level.dat': 'day 3', 'world/region/r.0.0.mca': '' });
  rmSync(join(ben.folder, 'mods/own.jar'));
  // The edited "eula.txt" is sent now because it is no longer the prepared file. The emptied
  // region counts as a changed file, not as a deleted one.
  const sent = ['-mods/own.jar', 'eula.txt', LEDGER, 'world/level.dat', 'world/region/r.0.0.mca'];
  expect(await ben.upload()).toEqual(sent);

  // Meanwhile Ann has played without uploading, and has added a mod.
  ann.put({ 'world/level.dat': 'day 2, evening', 'mods/new.jar': 'new' });
  // Ann's note is still based on her second upload, while Ben's is the newest in the cloud, so
  // sending now would overwrite his work.
  await expect(ann.upload()).rejects.toThrow('Somebody has uploaded another version');
  const before = ann.files();
  const { plan, unsentCopy = '' } = await ann.download();
  // Only the file that both have changed is reported as unsent. "mods/new.jar" conflicts with
  // nothing, so it stays in place and goes with the next upload.
  expect(plan.unsent).toEqual(['world/level.dat']);
  expect(filesIn(unsentCopy)).toEqual(before);
  const { 'mods/new.jar': added, ...fetched } = ann.files();
  expect(added).toMatch(/^new /);
  expect(fetched).toEqual(
    Object.fromEntries(Object.entries(ben.files()).filter(([path]) => path !== 'run.sh')),
  );
  expect(await ann.upload()).toEqual(['mods/new.jar']);

  // Ben replaces Ann's version with his own.
  ben.put({ 'world/level.dat': 'day 4' });
  const local = await listWorld(ben.folder, isSharedFile);
  // Sets the base in Ben's note to the cloud's version and files. "mods/new.jar", which he never
  // downloaded, then looks like a file that he deleted, and his next upload removes it.
  await preferLocalCopy(ben.note, { cloud: cloud.read(), local, isSharedFile });
  expect(await ben.upload()).toEqual(['-mods/new.jar', 'world/level.dat']);
  await ann.download();
  expect(await ann.hash()).toBe(cloud.hash);
});

it('does not send files again after a crash between their new times and the note', async () => {
  const gil = new Computer('gil', new Cloud());
  gil.put({ 'world/level.dat': 'day 1', 'world/diary.txt': 'one' });
  await gil.upload();
  gil.put({ 'world/diary.txt': 'two' });
  // Taken before the spy replaces the method, as a call through `gil.note.update` would reach the
  // spy again.
  const notePost = gil.note.update.bind(gil.note);
  // The first update notes the post and really runs. The second is the one at the end of
  // `recordUpload`, after the files have got their new times, and it fails.
  vi.spyOn(gil.note, 'update').mockImplementationOnce(notePost).mockRejectedValueOnce(new Error('Crash'));
  await expect(gil.upload()).rejects.toThrow('Crash');
  // The post is still in the note, so recording can simply be repeated. It must recognize files
  // that already carry the new time.
  await recordUpload(gil.folder, gil.note);
  expect(await gil.upload()).toEqual([]);
});

it("a modpack's mod that a member has disabled is disabled on every computer", async () => {
  const cloud = new Cloud();
  const [ida, jon, kim] = [
    new Computer('ida', cloud),
    new Computer('jon', cloud),
    new Computer('kim', cloud),
  ];
  const pack = { 'mods/lantern.jar': 'lantern', 'mods/crashes.jar': 'crashes', 'config/a.toml': 'a=1' };
  ida.put(pack);
  const row = { type: 'modpack', source: 'modrinth', id: 'p', name: 'Pack', fileName: '', versionId: '1' };
  await establishLedger(ida.folder, { serverType: 'fabric', required_mods: [row] });
  ida.put({ 'world/level.dat': 'day 1' });
  await ida.upload();
  await jon.prepare(pack);
  await jon.download();

  mkdirSync(join(ida.folder, 'mods-disabled'));
  renameSync(join(ida.folder, 'mods/crashes.jar'), join(ida.folder, 'mods-disabled/crashes.jar'));
  await ida.upload();
  await jon.download();
  // Jon had the enabled mod from an earlier download, while Kim joins only now with a freshly
  // prepared pack. Both ways must end with the mod disabled.
  await kim.prepare(pack);
  await kim.download();
  // `files` is an arrow function in a field, so it keeps its computer even when taken out of the
  // object.
  for (const { files } of [jon, kim]) {
    expect(Object.keys(files()).filter((path) => path.endsWith('.jar'))).toEqual([
      'mods-disabled/crashes.jar',
      'mods/lantern.jar',
    ]);
  }
  expect([await jon.upload(), await kim.upload()]).toEqual([[], []]);
});

it('a start of the server does not disturb a running download', async () => {
  const cloud = new Cloud();
  const [dan, eve] = [new Computer('dan', cloud), new Computer('eve', cloud)];
  // Many files stretch the merge over many turns of the event loop, so that the calls below fall
  // into the middle of it.
  const regions = Array.from({ length: 40 }, (_, number) => [`world/region/r.${number}.0.mca`, 'castle']);
  dan.put({ 'world/level.dat': 'new', ...Object.fromEntries(regions) });
  await dan.upload();
  eve.put({ 'world/level.dat': 'old', 'world/region/r.0.0.mca': 'hut' });
  let isDownloading = true;
  const download = eve.download().finally(() => {
    isDownloading = false;
  });
  while (isDownloading) {
    await resolveInterruptedMerge(eve.folder, eve.note);
    // Gives the download's file operations a turn between two calls.
    await new Promise(setImmediate);
  }
  await download;
  expect(eve.files()).toEqual(dan.files());
});

it('restores missing prepared files, and keeps edited ones', async () => {
  const cat = new Computer('cat', new Cloud());
  cat.put({ 'eula.txt': 'eula=true', 'bukkit.yml': 'a: 1', 'help.yml': '' });
  const { baselineMs } = await establishLedger(cat.folder, { serverType: 'paper' });
  const edited = baselineMs + 5000;
  cat.put({ 'bukkit.yml': 'a: 2' });
  // `put` sets the current time, so a fixed one is needed to check later that the edit kept
  // exactly this time.
  await stamp(join(cat.folder, 'bukkit.yml'), edited);
  rmSync(join(cat.folder, 'help.yml'));
  const before = await listWorld(cat.folder, isSharedFile);
  expect(missingPreparedFiles(before, cat.cloud.read())).toEqual(['help.yml']);
  // Acts like a second preparation: it writes "eula.txt" again with a new time and restores
  // "help.yml", but leaves the edited "bukkit.yml" alone. Unedited files must return to the
  // baseline time.
  cat.put({ 'eula.txt': 'eula=true', 'help.yml': '' });
  await markPreparedAgain(before, await listWorld(cat.folder, isSharedFile), cat.cloud.read());
  const { files } = await listWorld(cat.folder, isSharedFile);
  const times = ['eula.txt', 'bukkit.yml', 'help.yml'].map((path) => files.get(path)?.ms);
  expect(times).toEqual([baselineMs, edited, baselineMs]);
});

it('sets modification times to the exact millisecond', async () => {
  const path = join(root, 'stamped');
  writeFileSync(path, '');
  const start = Date.UTC(2025, 11, 21, 18);
  // Times are passed to the file system in seconds, with fractions such as .237. A value stored
  // slightly too low would be floored to the millisecond before, so three whole seconds are tried
  // one by one.
  for (let ms = start; ms < start + 3000; ms++) {
    await stamp(path, ms);
    expect(Math.floor(statSync(path).mtimeMs)).toBe(ms);
  }
  await checkTimesAreKept(root);
});

it('leaves out a linked datapack, and does not delete it for the other members', async () => {
  const fay = new Computer('fay', new Cloud());
  const pack = 'world/datapacks/extra';
  fay.put({ 'world/level.dat': 'day 1', [`${pack}/pack.mcmeta`]: '{}' });
  await fay.upload();
  rmSync(join(fay.folder, pack), { recursive: true });
  // The target does not exist, so the link leads nowhere, as with an unplugged drive.
  symlinkSync(join(root, 'disconnected'), join(fay.folder, pack));
  // Two rounds show that the first upload's record does not turn the left-out pack into a deletion
  // in the second.
  for (const day of ['day 2', 'day 3']) {
    fay.put({ 'world/level.dat': day });
    expect(await fay.upload()).toEqual(['world/level.dat']);
  }
  expect((await listWorld(fay.folder, isSharedFile)).skippedFiles).toEqual([pack]);
});

const OTHER_DRIVE = join(root, 'other-drive');
putFiles(OTHER_DRIVE, { 'level.dat': 'elsewhere' });

it.each<[string, (folder: string) => void, string]>([
  ['is missing', (folder) => rmSync(folder, { recursive: true }), 'is not there'],
  [
    'has its world behind a link',
    (folder) => symlinkSync(OTHER_DRIVE, join(folder, 'world')),
    'cannot be shared',
  ],
  [
    'has the terrain of its world behind a link',
    (folder) => {
      putFiles(folder, { 'world/level.dat': '' });
      symlinkSync(OTHER_DRIVE, join(folder, 'world', 'region'));
    },
    `${join('world', 'region')} is a link`,
  ],
  [
    'has a dimension behind a link',
    (folder) => {
      // This dimension's namespace is itself called "datapacks", so the path resembles that of a
      // datapack, whose link would merely be skipped. Here the link holds terrain and must be
      // refused.
      putFiles(folder, { 'world/level.dat': '', 'world/dimensions/datapacks/moon/data/raids.dat': '' });
      symlinkSync(OTHER_DRIVE, join(folder, 'world/dimensions/datapacks/moon/region'));
    },
    `${join('moon', 'region')} is a link`,
  ],
  [
    'has another world behind a link',
    (folder) => symlinkSync(OTHER_DRIVE, join(folder, 'creative')),
    'creative is a link',
  ],
  [
    'has a part of its world on a disconnected drive',
    (folder) => symlinkSync(join(root, 'disconnected'), join(folder, 'world_nether')),
    'world_nether is a link',
  ],
  [
    'has its world in a folder that is never shared',
    (folder) => putFiles(folder, { 'server.properties': 'level-name=cache', 'cache/level.dat': '' }),
    'cannot be shared',
  ],
  [
    'has an unfinished download',
    (folder) => putFiles(folder, { '.vezorivarive/download/journal.json': '{}' }),
    'was cut short',
  ],
])('refuses a folder that %s', async (name, spoil, message) => {
  // Each case gets a folder of its own, named after the case, so what one spoils cannot affect
  // another.
  const folder = join(root, name);
  putFiles(folder, { 'eula.txt': '' });
  spoil(folder);
  await expect(listWorld(folder, isSharedFile)).rejects.toThrow(message);
});
