/*
 * Tests the listing, import, choice and settings of worlds against real files in a temporary
 * folder that also serves as the home folder. Most requests go through ask, which sends them over
 * the same channels as a page, so the registered handlers are tested along with the code behind
 * them. The file dialog is replaced by a function that records its options in dialog and answers
 * with picked. Refusals are compared by their code and values, not by their message.
 */
import { execFileSync, spawn } from 'node:child_process';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { encodePng } from '#node/png';
import { stubHome } from '#node/testing/machine';
import type { WorldInfo } from '#shared/types/contract/servers/worlds';
import {
  bedrockWorldFiles,
  javaLevel,
  javaWorldFiles,
  putFiles,
  worldArchive,
} from '../../../../../sandbox/worlds';
import { zipOf } from '../../../../../sandbox/zip';
import { receiveFromPage } from '../../../channels';
import type { FileDialogOptions } from '../../../shell';
import { WatchingWindow } from '../../servers/running/testing/window';
import { registerWorldHandlers } from '.';
import { getBedrockWorldsPath, getMinecraftSavesPath } from './game-folders';
import { settingsOfWorldIn } from './settings-of-world';
import { parseBedrockWorld } from './world-info';

let folder: string;
let dialog: FileDialogOptions | undefined;
let picked: readonly string[];

// Each test gets its own home folder, so worlds of the machine or of an earlier test cannot appear
// in a list.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'worlds-'));
  stubHome(folder);
  picked = [];
  registerWorldHandlers({
    chooseFiles: async (options) => {
      dialog = options;
      return picked;
    },
  });
});
// Also deletes whatever a failed test left behind, provided that the test restored the permissions
// it took away.
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** Malicious lists with a huge length and no content, which would fill the memory if read into objects. */
const BOMB = gzipSync(
  Buffer.concat([
    Buffer.from([10, 0, 0]),
    ...Array.from({ length: 200 }, () => Buffer.from([9, 0, 0, 0, 0x00, 0xf4, 0x24, 0x00])),
    Buffer.from([0]),
  ]),
);

/**
 * Each request comes from a new window, so no state of a window carries over to the next one.
 */
const ask = (channel: string, ...args: readonly unknown[]) =>
  new WatchingWindow(receiveFromPage).ask(channel, ...args);

const place = (...path: readonly string[]) => join(folder, ...path);
const importJava = (sourcePath: string) => ask('import-world', { sourcePath });
const importBedrock = (sourcePath: string) => ask('import-bedrock-world', { sourcePath });
/**
 * Other fields, such as a message, are ignored, but failure must match exactly, including values
 * that are empty by default.
 */
const refusal = (code: string, values: object = {}) =>
  expect.objectContaining({ success: false, failure: { code, values } });

// Platform, home and environment are passed in, so the cases do not depend on the system that runs
// them. Only Windows has a Bedrock folder, and an unknown system has neither.
it.each([
  ['win32', '/u', { APPDATA: '/u/Roaming', USERPROFILE: '/u' }, '/u/Roaming/.minecraft/saves', true],
  ['darwin', '/u', {}, '/u/Library/Application Support/minecraft/saves', false],
  ['linux', '/u', {}, '/u/.minecraft/saves', false],
  ['freebsd', '/u', {}, null, false],
] as const)('knows where the games keep their worlds on %s', (platform, home, env, saves, hasBedrock) => {
  expect(getMinecraftSavesPath({ platform, home, env })).toBe(saves);
  expect(getBedrockWorldsPath({ platform, home, env }) !== null).toBe(hasBedrock);
});

describe('the list of worlds', () => {
  it('contains readable worlds, last played first', async () => {
    const saves = place('.minecraft/saves');
    const icon = encodePng({ width: 1, height: 1, rgba: Buffer.alloc(4) });
    // Game mode 7 does not exist and no version is given, so this world shows both fallbacks:
    // Survival and Unknown.
    putFiles(join(saves, 'Old'), { 'level.dat': javaLevel({ gameType: 7 }) });
    putFiles(join(saves, 'Harbour Town'), {
      ...javaWorldFiles({ gameType: 1, version: '1.20.4', allowCommands: true }),
      'icon.png': icon,
    });
    // None of these four may appear: unreadable level data, a level that claims enormous lists, a
    // folder without level.dat, and a plain file between the worlds.
    putFiles(saves, { 'Broken/level.dat': 'nothing', 'Bomb/level.dat': BOMB, 'Empty/x': '', file: '' });
    // The times are set after the files are written, since adding a file changes the time of its
    // folder. They are in seconds: 1.1e9 here is 1.1e12 milliseconds in the expected date.
    utimesSync(join(saves, 'Old'), 1e9, 1e9);
    utimesSync(join(saves, 'Harbour Town'), 1.1e9, 1.1e9);
    expect(await ask('get-available-minecraft-worlds')).toEqual([
      {
        name: 'Harbour Town',
        folderPath: join(saves, 'Harbour Town'),
        lastModified: new Date(1.1e12).toISOString(),
        gameMode: 'Creative',
        version: '1.20.4',
        commandsEnabled: true,
        iconDataUrl: `data:image/png;base64,${icon.toString('base64')}`,
      },
      expect.objectContaining({
        name: 'Old',
        gameMode: 'Survival',
        version: 'Unknown',
        commandsEnabled: false,
        iconDataUrl: null,
      }),
    ]);
  });

  // A plain read would never end on the device, would wait forever on the pipe and would load a
  // gigabyte for the large file. Each world must stay in the list and lose only its picture.
  it.runIf(process.platform === 'linux')(
    'is complete even if a world contains pipes, devices or huge files',
    async () => {
      const saves = place('.minecraft/saves');
      for (const name of ['endless', 'silent', 'large', 'of gigabytes'])
        putFiles(join(saves, name), { 'level.dat': javaLevel() });
      symlinkSync('/dev/zero', join(saves, 'endless', 'icon.png'));
      // Opening a pipe for reading normally blocks until somebody writes to it, and nobody does
      // here.
      execFileSync('mkfifo', [join(saves, 'silent', 'icon.png')]);
      writeFileSync(join(saves, 'large', 'icon.png'), '');
      // Extends the file to a gigabyte without writing the content, far above the limit of 4 MiB
      // for icons.
      truncateSync(join(saves, 'large', 'icon.png'), 1e9);
      const gigabytes = encodePng({ width: 1, height: 1, rgba: Buffer.alloc(4) });
      // A PNG holds its width at byte 16 and its height at byte 20. The file stays tiny, but
      // 50,000 × 50,000 pixels of 4 bytes would unpack to 10 GB, so the limit on the file size
      // alone would let it through.
      gigabytes.writeUInt32BE(50_000, 16);
      gigabytes.writeUInt32BE(50_000, 20);
      writeFileSync(join(saves, 'of gigabytes', 'icon.png'), gigabytes);
      mkdirSync(join(saves, 'no world'));
      // Here the endless file is the level itself, so the folder must be missing from the list
      // instead of delaying it.
      symlinkSync('/dev/zero', join(saves, 'no world', 'level.dat'));
      const worlds = (await ask('get-available-minecraft-worlds')) as WorldInfo[];
      // Sorted by name, because the folders were made almost at once and their times give no
      // dependable order.
      expect(worlds.map(({ name, iconDataUrl }) => [name, iconDataUrl]).sort()).toEqual([
        ['endless', null],
        ['large', null],
        ['of gigabytes', null],
        ['silent', null],
      ]);
    },
  );

  // The home folder is empty here, so the folders of the games are missing or unknown, which must
  // not count as an error.
  it('is empty without the game', async () => {
    expect(await ask('get-available-minecraft-worlds')).toEqual([]);
    expect(await ask('get-available-bedrock-worlds')).toEqual([]);
  });

  it('shows the details of a Bedrock world without changing its files', async () => {
    const icon = Buffer.from('ffd8ffc0000b080040004001011100ffd9', 'hex');
    // The blanks and the line break around the name must be gone in the result.
    const world = putFiles(place('x1y2='), {
      ...bedrockWorldFiles({ name: ' Castle \n', gameType: 2, cheatsEnabled: true }),
      'manifest.json': '{"header":{"version":[1,20,0]}}',
      'world_icon.jpeg': icon,
    });
    // Lists the names in all subfolders, so that a file which reading adds, for example in the
    // database, is noticed below.
    const before = readdirSync(world, { recursive: true });
    expect(await parseBedrockWorld(world)).toMatchObject({
      name: 'Castle',
      gameMode: 'Adventure',
      version: '1.20.0',
      commandsEnabled: true,
      iconDataUrl: `data:image/jpeg;base64,${icon.toString('base64')}`,
    });
    expect(readdirSync(world, { recursive: true })).toEqual(before);
    // Even an empty folder gives an entry, named after the folder and with the default game mode.
    // This differs from Java, where a folder without level.dat is left out.
    mkdirSync(place('empty'));
    expect(await parseBedrockWorld(place('empty'))).toMatchObject({ name: 'empty', gameMode: 'Survival' });
  });
});

describe('a world of the Java Edition', () => {
  it.each([
    ['itself', '', {}, 'Alpha'],
    ['in the folder of its archive', 'Alpha', { '__MACOSX/x': '', '.DS_Store': '' }, 'Alpha'],
    ['of a server', 'Alpha', { 'server.properties': 'motd=x\n level-name: Alpha \n', 'logs/x': '' }, 'Alpha'],
    [
      'with a special name',
      'Música',
      { 'server.properties': 'level-name=M\\u00FAsica', 'logs/x': '' },
      'Música',
    ],
    ['of a server without a name for it', 'World', { 'server.properties': '', 'logs/x': '' }, 'World'],
  ])('is found %s', async (_where, inner, around, name) => {
    const chosen = place('chosen', 'Alpha');
    putFiles(chosen, around);
    const world = putFiles(join(chosen, inner), javaWorldFiles({ version: '1.21.8' }));
    // The slash at the end must not matter. When the chosen folder is the world itself, the
    // returned path may keep it, hence the looser pattern.
    expect(await importJava(`${chosen}/`)).toEqual({
      success: true,
      message: 'World validated successfully.',
      worldPath: inner ? world : expect.stringMatching(/chosen\/Alpha\/?$/),
      worldName: name,
      minecraftVersion: '1.21.8',
    });
  });

  it('may have the folder structure of version 26, and no version', async () => {
    // The terrain lies under dimensions/minecraft/overworld instead of directly in region, and
    // must still count as complete.
    const files = { 'level.dat': javaLevel(), 'dimensions/minecraft/overworld/region/r': '' };
    const answer = await importJava(putFiles(place('New'), files));
    expect(answer).toMatchObject({ success: true, worldName: 'New' });
    // Without a version in level.dat the answer leaves the field out, rather than sending a
    // placeholder such as "Unknown".
    expect(answer).not.toHaveProperty('minecraftVersion');
  });

  // Each row gives the files, the failure code and its values. The damaged level.dat keeps its
  // first 20 bytes and has the rest overwritten, so it still begins like the real file. The one
  // that unpacks too far has valid data followed by two million zeros, which shrink to almost
  // nothing.
  it.each([
    ['nothing', {}, 'notAWorld', {}],
    ['two worlds', { 'a/level.dat': '', 'b/level.dat': '' }, 'notAWorld', {}],
    ['only its own file', { 'level.dat': '' }, 'worldIncomplete', { missing: 'overworld region directory' }],
    [
      'a server whose world is gone',
      { 'server.properties': 'level-name=gone', 'world/level.dat': '', 'logs/x': '' },
      'worldNotInServerFolder',
      {},
    ],
    [
      'a server that names a folder outside of it',
      { 'server.properties': 'level-name=../other', 'logs/x': '' },
      'worldNotInServerFolder',
      {},
    ],
    ['the other edition', bedrockWorldFiles(), 'worldOfBedrock', { world: 'chosen' }],
    ['an empty level.dat', { ...javaWorldFiles(), 'level.dat': '' }, 'worldDamaged', { world: 'chosen' }],
    [
      'a damaged level.dat',
      { ...javaWorldFiles(), 'level.dat': Buffer.from(javaWorldFiles()['level.dat'] ?? '').fill(7, 20) },
      'worldDamaged',
      { world: 'chosen' },
    ],
    [
      'a level.dat that unpacks to a thousand times its size',
      { ...javaWorldFiles(), 'level.dat': gzipSync(Buffer.concat([javaLevel(), Buffer.alloc(2_000_000)])) },
      'worldDamaged',
      { world: 'chosen' },
    ],
    [
      'a level.dat of zeros',
      { ...javaWorldFiles(), 'level.dat': Buffer.alloc(2000) },
      'worldDamaged',
      { world: 'chosen' },
    ],
  ])('is not a folder with %s', async (_what, files, code, values) => {
    // A complete world beside the chosen folder. It makes "../other" point to something real, so
    // that row is refused for leading outside and not because the target is missing.
    putFiles(place('other'), javaWorldFiles());
    // The row without files would otherwise have no folder to choose.
    mkdirSync(place('chosen'));
    expect(await importJava(putFiles(place('chosen'), files))).toEqual(refusal(code, values));
  });
});

it('refuses a world whose terrain is only a link', async () => {
  const world = putFiles(place('Alpha'), javaWorldFiles());
  // Moves the terrain away and leaves a link in its place, so the world looks complete although
  // its region lies elsewhere.
  renameSync(join(world, 'region'), place('other disk'));
  // Junctions work on Windows without special rights; other systems ignore this argument.
  symlinkSync(place('other disk'), join(world, 'region'), 'junction');
  expect(await importJava(world)).toEqual(refusal('worldPartElsewhere', { part: 'region', world: 'Alpha' }));
  // The opposite case: the chosen path is itself a link, but the world behind it has its terrain
  // in place again. That is accepted.
  symlinkSync(world, place('link'), 'junction');
  rmSync(join(world, 'region'));
  renameSync(place('other disk'), join(world, 'region'));
  expect(await importJava(place('link'))).toMatchObject({ success: true });
});

it('reports links out of a world, whose targets are not copied', async () => {
  // The file in DIM-1 creates that folder, so that a link can be placed inside it below.
  const world = putFiles(place('Alpha'), { ...javaWorldFiles(), 'DIM-1/region/r.0.0.mca': '' });
  putFiles(place('other disk'), { 'data/map_0.dat': '' });
  // Three of these belong to the world: poi, DIM-1/data and Alpha_nether, the folder beside it
  // that carries its name. Alpha_old and Beta_nether do not, and must not be reported.
  for (const link of ['Alpha/poi', 'Alpha/DIM-1/data', 'Alpha_nether', 'Alpha_old', 'Beta_nether']) {
    symlinkSync(place('other disk'), place(link), 'junction');
  }
  // A link that stays within the world, and after it one without a target; neither is a part that
  // lies elsewhere.
  symlinkSync(join(world, 'region'), join(world, 'same'), 'junction');
  symlinkSync(place('gone'), join(world, 'nothing'), 'junction');
  const partsElsewhere = ['poi', 'DIM-1/data', 'Alpha_nether'];
  // The list must match completely and in this order, so an extra link would fail the test.
  expect(await importJava(world)).toMatchObject({ success: true, partsElsewhere });
});

/** An archive that only lists its entries, because packing so many files would take long. */
function listOfEntries(names: readonly string[]): Buffer {
  // Each record of a zip directory has 46 fixed bytes followed by the name, whose length stands at
  // byte 28. The names must be ASCII, because the length is counted in characters.
  const records = names.flatMap((name) => {
    const record = Buffer.alloc(46);
    record.write('PK\x01\x02');
    record.writeUInt16LE(name.length, 28);
    return [record, Buffer.from(name)];
  });
  const list = Buffer.concat(records);
  // The closing record holds the number of entries twice, in 16 bits each, so at most 65,535 fit.
  // The offset of the directory stays 0, because the directory is the first thing in the file.
  const end = Buffer.alloc(22);
  end.write('PK\x05\x06');
  end.writeUInt16LE(names.length, 8);
  end.writeUInt16LE(names.length, 10);
  end.writeUInt32LE(list.length, 12);
  return Buffer.concat([list, end]);
}

describe('a world of the Bedrock Edition', () => {
  it('is a folder', async () => {
    // The folder has a name unlike that of the world, which shows that "Castle" comes from the
    // world's own files.
    const world = putFiles(place('x1y2='), bedrockWorldFiles({ name: 'Castle' }));
    expect(await importBedrock(world)).toEqual({
      success: true,
      message: 'Bedrock world folder validated.',
      worldPath: world,
      worldName: 'Castle',
    });
  });

  // The missing parts are named for the player. An empty folder is reported by its database and
  // name file, and level.dat is named once those two exist.
  it.each([
    ['nothing', {}, 'bedrockWorldIncomplete', { missing: 'db directory, levelname.txt' }],
    ['no settings', { 'db/x': '', 'levelname.txt': '' }, 'bedrockWorldIncomplete', { missing: 'level.dat' }],
    ['the other edition', javaWorldFiles(), 'worldOfJava', { world: 'chosen' }],
  ])('is not a folder with %s', async (_what, files, code, values) => {
    mkdirSync(place('chosen'));
    expect(await importBedrock(putFiles(place('chosen'), files))).toEqual(refusal(code, values));
  });

  // Puts each file one folder deeper, as when somebody packs the folder instead of its content.
  const wrapped = Object.entries(bedrockWorldFiles()).map(([path, content]) => [`Castle/${path}`, content]);
  it.each([
    ['an archive', worldArchive],
    ['an archive of its folder', () => zipOf({ '__MACOSX/x': '', ...Object.fromEntries(wrapped) })],
  ])('is %s', async (_what, pack) => {
    const archive = place('Castle.mcworld');
    writeFileSync(archive, await pack());
    // The path stays that of the archive: validating it does not replace it with an unpacked
    // folder.
    expect(await importBedrock(archive)).toEqual({
      success: true,
      message: 'Bedrock .mcworld archive validated.',
      worldPath: archive,
      worldName: 'Castle',
    });
  });

  it('is not accepted from another archive', async () => {
    const archive = place('Castle.mcworld');
    // Nothing has been written at this path yet, which has a code of its own, apart from a file
    // that is no archive.
    expect(await importBedrock(archive)).toEqual(refusal('archiveNotThere'));
    writeFileSync(archive, 'no archive');
    expect(await importBedrock(archive)).toEqual(
      refusal('archiveWithoutWorld', { archive: 'Castle.mcworld' }),
    );
    // The first archive has no world at all; the second has a level.dat in two folders, so it is
    // not clear which one is meant.
    for (const names of [['readme.txt'], ['a/level.dat', 'a/db/x', 'b/level.dat']]) {
      writeFileSync(archive, await zipOf(Object.fromEntries(names.map((name) => [name, '']))));
      expect(await importBedrock(archive)).toEqual(
        refusal('archiveWithoutWorld', { archive: 'Castle.mcworld' }),
      );
    }
    // Each entry lies in its own folder: 0/x, 1/x and so on. Comparing each of the 60,000 folders
    // with each other would take 3.6 billion steps.
    writeFileSync(archive, listOfEntries(Array.from({ length: 60_000 }, (_, index) => `${index}/x`)));
    const begun = performance.now();
    expect(await importBedrock(archive)).toEqual(
      refusal('archiveWithoutWorld', { archive: 'Castle.mcworld' }),
    );
    expect(performance.now() - begun).toBeLessThan(4000); // comparing all folders with each other takes longer

    const packed = await zipOf({ ...bedrockWorldFiles(), 'xx/evil': '' });
    // Both names have seven characters, so the lengths and offsets in the archive stay correct.
    // Latin-1 maps each byte to one character and back, which leaves the packed data intact.
    writeFileSync(archive, packed.toString('latin1').replaceAll('xx/evil', '../evil'), 'latin1');
    expect(await importBedrock(archive)).toEqual(refusal('archiveLeadsOut', { archive: 'Castle.mcworld' }));
    rmSync(archive);
    // A folder may carry the extension of an archive too, and gets its own answer.
    mkdirSync(archive);
    expect(await importBedrock(archive)).toEqual(refusal('archiveNotAFile'));
  });
});

it.runIf(process.platform === 'linux')('reports a world in a folder that the user may not read', async () => {
  const world = putFiles(place('private', 'Alpha'), javaWorldFiles());
  // Locks the parent and not the world, so that even looking up the path fails.
  chmodSync(place('private'), 0o000);
  // Root may read everything regardless of permissions, so the refusal would not occur. Only the
  // effective user changes, which allows the way back.
  const isRoot = process.getuid?.() === 0;
  if (isRoot) process.seteuid?.(65_534); // a user to whom file permissions apply
  try {
    expect(await importJava(world)).toEqual(refusal('worldNotReadable', { path: world }));
  } finally {
    // The user must be restored first, because the other one may not change the folder's
    // permissions. Without both steps the cleanup after the test could fail.
    if (isRoot) process.seteuid?.(0);
    chmodSync(place('private'), 0o700);
  }
});

it.runIf(process.platform === 'linux')('refuses a world that a game has open', async () => {
  const java = putFiles(place('Alpha'), javaWorldFiles());
  const bedrock = putFiles(place('x1y2='), { ...bedrockWorldFiles({ name: 'Castle' }), 'db/LOCK': '' });
  // Each edition locks a different file, and the refusal names the world by its own name: Castle,
  // not x1y2=.
  for (const [importWorld, world, lock, name] of [
    [importJava, java, 'session.lock', 'Alpha'],
    [importBedrock, bedrock, 'db/LOCK', 'Castle'],
  ] as const) {
    // With --no-fork, flock becomes the sleep process itself. Otherwise the kill below would end
    // only flock, while its child went on holding the lock.
    const game = spawn('flock', ['--no-fork', join(world, lock), 'sleep', '60']);
    try {
      // The lock is taken some time after spawn returns, so the import is repeated until it is
      // refused.
      await expect.poll(() => importWorld(world)).toEqual(refusal('worldInUse', { world: name }));
    } finally {
      // Listens before the kill, so the exit cannot be missed. The lock is gone only once the
      // process has ended, and the import below depends on that.
      const ended = new Promise((resolve) => game.once('exit', resolve));
      game.kill();
      await ended;
    }
    // The same world is accepted afterwards, so the lock was the only reason for the refusal.
    expect(await importWorld(world)).toMatchObject({ success: true });
  }
});

it('opens the file dialog in the folder of the worlds', async () => {
  // Nothing is picked yet, which stands for a cancelled dialog and gives null.
  expect(await ask('pick-directory')).toBe(null);
  // The saves folder does not exist at this point, so the dialog gets no place to start in. Once
  // it is created below, it becomes the start.
  expect(dialog).toMatchObject({ title: 'Select Minecraft World Folder', startIn: undefined });
  const saves = place('.minecraft/saves');
  mkdirSync(saves, { recursive: true });
  picked = [place('servers', '.', 'new')];
  expect(await ask('pick-directory')).toBe(place('servers/new'));
  expect(dialog).toMatchObject({ kind: 'folder', startIn: saves });
  // A directory in the request turns the same channel into the choice of a server folder, with
  // another title and that directory as the start.
  expect(await ask('pick-directory', { directory: place() })).toBe(place('servers/new'));
  expect(dialog).toMatchObject({ title: 'Select Server Folder', startIn: place() });

  // The extension counts in capitals too, although the filter names it in small letters.
  picked = [place('Castle.MCWORLD')];
  expect(await ask('pick-bedrock-world-import')).toEqual({ path: picked[0], isArchive: true });
  expect(dialog).toMatchObject({ kind: 'file', filters: [{ extensions: ['mcworld'] }] });
});

it('reads the settings that an imported world brings along', async () => {
  // Puts the world where a server of this type keeps it: in worlds/world for Bedrock, in world for
  // the others.
  const settingsOf = (name: string, serverType: string, files: Parameters<typeof putFiles>[1]) => {
    putFiles(place(name, serverType === 'bedrock' ? 'worlds/world' : 'world'), files);
    return settingsOfWorldIn(place(name), serverType);
  };
  // Difficulty comes in two forms, a number here and a word in the next world; 0 must be read as
  // peaceful and "hard" taken as it is.
  const old = javaWorldFiles({ gameType: 1, difficulty: 0, hardcore: true });
  const since26 = javaWorldFiles({ gameType: 2, difficulty: 'hard' });
  // The last call has neither a folder nor a server type, and must give an object instead of
  // failing.
  expect([
    await settingsOf('old', 'paper', old),
    await settingsOf('new', 'vanilla', since26),
    await settingsOf('phone', 'bedrock', bedrockWorldFiles({ gameType: 1 })),
    await settingsOfWorldIn(place('missing')),
  ]).toMatchObject([
    { gamemode: 'creative', difficulty: 'peaceful', isHardcore: true },
    { gamemode: 'adventure', difficulty: 'hard', isHardcore: false },
    { gamemode: 'creative', isHardcore: false },
    {},
  ]);
});
