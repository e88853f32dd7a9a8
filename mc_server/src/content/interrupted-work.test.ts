/*
 * Checks that a change to the installed mods, cut off at whatever point, ends in either the old
 * state or the new one, with a record that matches the files. Each case prepares a folder once,
 * copies it for every cut, and runs a service there that is killed before a given change to the
 * disk. The test process then reads the copy as the next service would. A second test makes the
 * deletion of a replaced jar fail and expects the next start to settle it.
 */
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { preload } from '../../../sandbox/preload';
import { StandIn } from '../../../sandbox/stand-in';
import { zipOf } from '../../../sandbox/zip';
import { configure } from '../configuration';
import { readInstalledJars } from '../jars';
import { TestService } from '../testing/service';

// Every cut starts a service of its own, so a case can far exceed Vitest's default of five
// seconds.
vi.setConfig({ testTimeout: 300_000 });

const root = mkdtempSync(join(tmpdir(), 'vezorivarive-content-cut-'));
const packed = (version: string) => zipOf({ 'fabric.mod.json': JSON.stringify({ id: 'lantern', version }) });
const BUILDS = { old: await packed('1'), new: await packed('2') };
const jars = new StandIn('jars', {
  'GET /old.jar': { body: BUILDS.old },
  'GET /new.jar': { body: BUILDS.new },
});
beforeAll(() => jars.start());
afterAll(async () => {
  await jars.stop();
  rmSync(root, { recursive: true });
});

/**
 * `more` comes last and wins: with `fileName: 'lantern.jar'`, the old build is still fetched from
 * `/old.jar` but stored as `lantern.jar`.
 */
const build = (versionId: string, more: object = {}) => ({
  fileName: `${versionId}.jar`,
  fileUrl: `${jars.url}/${versionId}.jar`,
  projectId: 'Lantern1',
  versionId,
  ...more,
});

type Ask = (service: TestService) => Promise<unknown>;
/**
 * The row is built only when the request is sent, since `CASES` is filled before `beforeAll`
 * starts the server behind `jars.url`.
 */
const install =
  (versionId: string, more?: object): Ask =>
  (service) =>
    service.post('/mods', { mods: [build(versionId, more)] });

const zipPath = join(root, 'lanterns.mrpack');
// The pack's jar comes without a project id, so only the shared mod id `lantern` marks `old.jar`
// as its older build.
writeFileSync(
  zipPath,
  await zipOf({ 'modrinth.index.json': '{"files":[]}', 'overrides/mods/new.jar': BUILDS.new }),
);

/** By test: the first installation, the interrupted one, and the files that must exist in the end. */
const CASES: Readonly<Record<string, readonly [Ask | undefined, Ask, readonly string[], readonly string[]]>> =
  {
    'a first installation': [undefined, install('new'), [], ['mods/new.jar']],
    'an update': [install('old'), install('new'), ['mods/old.jar'], ['mods/new.jar']],
    'an update that a list asks for': [
      install('old'),
      install('new', { givesWay: true }),
      ['mods/old.jar'],
      ['mods/new.jar'],
    ],
    'an update of the same name': [
      install('old', { fileName: 'lantern.jar' }),
      install('new', { fileName: 'lantern.jar' }),
      ['mods/lantern.jar'],
      ['mods/lantern.jar'],
    ],
    'an update of what is switched off': [
      install('old', { enabled: false }),
      install('new', { enabled: false, replaces: ['old.jar'] }),
      ['mods-disabled/old.jar'],
      ['mods-disabled/new.jar'],
    ],
    'an update by a modpack': [
      install('old'),
      (service) => service.post('/modpack', { type: 'modrinth', zipPath }),
      ['mods/old.jar'],
      ['mods/new.jar'],
    ],
    'a removal': [
      install('old'),
      (service) => service.request('DELETE', '/mods', { fileName: 'old.jar' }),
      ['mods/old.jar'],
      [],
    ],
  };

const present = (serverDir: string): readonly string[] =>
  ['mods', 'mods-disabled'].flatMap((folder) => {
    const place = join(serverDir, folder);
    return existsSync(place) ? readdirSync(place).map((name) => `${folder}/${name}`) : [];
  });

/**
 * A missing record counts as settled, because an early cut may leave none.
 */
const isUnsettled = (serverDir: string): boolean => {
  const path = join(serverDir, '.vezorivarive', 'installed-content.json');
  return existsSync(path) && 'changing' in JSON.parse(readFileSync(path, 'utf8'));
};

const sha512Of = (path: string) => createHash('sha512').update(readFileSync(path)).digest('hex');
/**
 * Whatever differs from the new build counts as old, even a torn file, so `settle` compares the
 * hashes with the record first.
 */
const versionOf = (path: string) => (readFileSync(path).equals(BUILDS.new) ? 'new' : 'old');

const AT_ONCE = 4;

it.each(Object.entries(CASES))(
  '%s leaves one build with its record, whenever the service is killed',
  async (name, [prepare, work, before, after]) => {
    const origin = join(root, name);
    mkdirSync(origin);
    if (prepare) {
      const service = await TestService.start(origin);
      await prepare(service);
      await service.end();
    }
    expect(present(origin)).toEqual(before);

    /**
     * Runs the work in a copy of the folder and kills the service before the given change to the disk, if it gets
     * that far.
     */
    const cut = async (change: number) => {
      const serverDir = join(root, `${name} ${change}`);
      await cp(origin, serverDir, { recursive: true }); // Node's `cpSync` crashes on Windows where a name has an accent
      const env = {
        NODE_OPTIONS: preload(new URL('./testing/kill-at-change.mjs', import.meta.url)),
        KILL_AT_CHANGE: String(change),
        KILL_IN: JSON.stringify(['mods', '.vezorivarive'].map((folder) => join(serverDir, folder))),
      };
      const service = await TestService.start(serverDir, { env });
      // Listens before the work starts, because the service may exit while the request is still
      // pending.
      const ended = once(service.process, 'exit');
      const isCut = await work(service).then(
        () => false,
        () => true,
      );
      // Work that finished before reaching the given change is followed by a hard kill, so the
      // service gets no chance to tidy up after its answer.
      if (!isCut) service.process.kill('SIGKILL');
      await ended;
      return { serverDir, isCut };
    };

    /** Starts the next service and returns the build that it finds. */
    const settle = async (serverDir: string) => {
      // Must be read before `readInstalledJars`, which may change the folder. Once `mods/new.jar`
      // is there, going back is not accepted: old and new side by side must end as new alone.
      // Where both states share a name, or nothing is left, either state passes.
      const hasArrived = present(serverDir).some((path) => after.includes(path) && !before.includes(path));
      configure({ serverDir, authToken: '', port: 0, host: '127.0.0.1', dataDir: root, javaPath: 'java' });
      const noted = await readInstalledJars();
      const found = present(serverDir);
      expect(hasArrived ? [after] : [before, after]).toContainEqual(found);
      const files = found.map((path) => join(serverDir, path));
      expect(noted.map(({ sha512 }) => sha512)).toEqual(files.map(sha512Of));
      expect(isUnsettled(serverDir)).toBe(false);
      return files.map(versionOf)[0];
    };

    const versions = new Set<string | undefined>();
    for (let first = 1, isCut = true; isCut; first += AT_ONCE) {
      const ends = await Promise.all(Array.from({ length: AT_ONCE }, (_, index) => cut(first + index)));
      // One folder at a time, because `configure` sets the configuration for the whole process.
      for (const { serverDir } of ends) versions.add(await settle(serverDir));
      // Goes on until a run finishes uncut. If the work makes six changes, the first round cuts at
      // 1 to 4, and in the second 5 and 6 are cut while 7 and 8 finish, which ends the loop.
      isCut = ends.every((end) => end.isCut);
    }
    // A set keeps the order of first appearance, so the earliest cut must leave the old state, and
    // some later one the new. `undefined` stands for no jar.
    expect([...versions]).toEqual([
      before.length > 0 ? 'old' : undefined,
      after.length > 0 ? 'new' : undefined,
    ]);
  },
);

/** Makes a service fail to delete this file, as on Windows while the game has it open. */
const holding = (file: string) =>
  preload(
    `data:text/javascript,${encodeURIComponent(`
  import { promises as files } from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  const { unlink } = files;
  files.unlink = async (path) => {
    if (path === ${JSON.stringify(file)}) throw Object.assign(new Error('EBUSY: busy'), { code: 'EBUSY' });
    return unlink(path);
  };
  syncBuiltinESMExports();
`)}`,
  );

it('deletes a replaced build that was in use when the next service starts, unless it is wanted again', async () => {
  for (const isWantedAgain of [false, true]) {
    const serverDir = join(root, `in use ${isWantedAgain}`);
    mkdirSync(serverDir);
    const env = { NODE_OPTIONS: holding(join(serverDir, 'mods', 'old.jar')) };
    const service = await TestService.start(serverDir, { env });
    for (const version of ['old', 'new']) await install(version)(service);
    expect(present(serverDir)).toEqual(['mods/new.jar', 'mods/old.jar']);
    if (isWantedAgain) await install('old')(service);
    await service.end();

    const next = await TestService.start(serverDir);
    const { body } = await next.get('/mods');
    // If the old build was installed again, its overdue deletion must be dropped, or the next
    // start would remove the jar that is now wanted.
    expect(body).toEqual({ files: [isWantedAgain ? 'old.jar' : 'new.jar'] });
    expect(isUnsettled(serverDir)).toBe(false);
    await next.end();
  }
});
