/*
 * Pins down the rules that decide which files of a server are shared, which version each has, and
 * whether the cloud or the local copy is newer. The tests pass literal rows, paths and texts
 * straight to the rule functions and compare the results with fixed values. They share no changing
 * state, only the two times below, so they can run in any order.
 */
import { expect, it } from 'vitest';
import { resolveMultihostSyncRelation } from '#shared/rules/last-upload';
import { type CloudFileRow, nextBatchMs, readCloudWorld } from './cloud-world';
import { versionHashSteps } from './folder-hash';
import { parseLedger, serializeLedger } from './ledger';
import { archiveKeyOf, objectKeyOf } from './names';
import { uploadedContentOf } from './prepared';
import { sharedFilesOf } from './rules';
import { runSynchronously } from './steps';

/**
 * Written with `+00:00` and three decimals, because the object keys below must contain exactly
 * this spelling.
 */
const T = '2025-12-21T18:00:00.123+00:00';
/**
 * Five minutes after `T`, or 300,000 ms. The digits after the milliseconds are lost in the parsed
 * number, but `lastUploaded` must keep them.
 */
const LATER = '2025-12-21T18:05:00.123456Z';

it('reads the newest version of each file from the rows, and only paths inside the folder', () => {
  // The first two rows name the same file once backslashes and the leading slash are normalised.
  // The newer one comes first, so a reader that simply let the last row win would fail.
  const rows: CloudFileRow[] = [
    { file_name: 'world\\level.dat', last_uploaded: LATER, size: 7 },
    { file_name: '/world/level.dat', last_uploaded: T, size: 7 },
    { file_name: 'world/empty', last_uploaded: T, size: 0 },
    { file_name: 'vezorivarive/file-change-history.jsonl.gz', last_uploaded: T },
    { file_name: 'plugins/delta.zip', last_uploaded: T },
    { file_name: 'delta.zip', last_uploaded: T },
    ...['', '../server.jar', 'a/../../b', 'C:/server.jar', 'mods//x.jar', './x', 'a\0b'].map((file_name) => ({
      file_name,
      last_uploaded: LATER,
    })),
  ];
  const ms = Date.parse(T);
  const { version, files } = readCloudWorld(rows, T);
  // A missing size does not count as empty, only a size of 0 does. `delta.zip` is dropped at the
  // top of the folder but kept inside `plugins`.
  expect(Object.fromEntries(files)).toEqual({
    'world/level.dat': { ms: ms + 300_000, lastUploaded: LATER, isEmpty: false },
    'world/empty': { ms, lastUploaded: T, isEmpty: true },
    'vezorivarive/file-change-history.jsonl': { ms, lastUploaded: T, isEmpty: false },
    'plugins/delta.zip': { ms, lastUploaded: T, isEmpty: false },
  });
  // The server's row has an older time after a late repeat of an old batch. The next batch must still be newer.
  expect(version).toBe(ms + 300_000);
  // The clock passed in is five minutes behind the version, so the result is the version plus one
  // millisecond and not the clock's time.
  expect(nextBatchMs({ version, files }, ms)).toBe(ms + 300_001);
  // An unreadable time has to stop the whole read and name the file, since no version could be
  // compared with it.
  expect(() => readCloudWorld([{ file_name: 'a', last_uploaded: 'soon' }])).toThrow('no time for a');
  expect(objectKeyOf('S', 'world/level.dat', ms)).toBe(`S/${T}/world/level.dat.gz`);
  expect(archiveKeyOf('S', ms)).toBe(`S/${T}/delta.zip`);
});

// Each row has the server type, a path and whether it is shared. A slash at the end marks a
// folder, so `logs` is shared as a file while `logs/` is not. The six generated names are excluded
// at the top of a Fabric server, but must stay shared deep inside data packs and scripts, where
// they are ordinary content.
it.each<readonly [string | undefined, string, boolean]>([
  ['paper', 'logs/latest.log', false],
  ['paper', 'world/logs/old.txt', false],
  ['paper', 'config/server.properties', false],
  ['paper', 'config/server.yml', true],
  ['paper', 'permissions.json', false],
  ['paper', 'plugins/Ranks/permissions.json', true],
  ...['cache', 'versions', 'libraries', 'logs', 'backups', 'debug'].flatMap(
    (name) =>
      [
        ['fabric', `${name}/x`, false],
        ['fabric', `world/datapacks/mills/data/mills/function/${name}/x`, true],
        ['fabric', `kubejs/server_scripts/${name}/x`, true],
        ['bedrock', `behavior_packs/mills/scripts/${name}/x`, true],
      ] satisfies [string, string, boolean][],
  ),
  ['paper', 'logs', true],
  ['paper', 'logs/', false],
  ['paper', 'plugins/.paper-remapped/a.jar', false],
  ['paper', 'libraries/x/y.jar', false],
  ['BEDROCK', 'libraries/x/y.jar', true],
  ['bedrock', 'behavior_packs/vanilla_1.20/manifest.json', false],
  ['bedrock', 'bedrock_server.exe', false],
  ['bedrock', 'bedrock-server-1.21.zip', true],
  ['bedrock', 'worlds/Castle/db/000005.log', true], // part of the world's database
  ['bedrock', 'worlds/Castle/session.lock', false],
  ['bedrock', 'Dedicated_Server.log', false],
  [undefined, 'server.jar', false],
  ['fabric', 'mods/vezorivarive-content-mod.jar', false],
  ['fabric', 'mods/lantern.jar', true],
  ['fabric', 'mods/._lantern.jar', false],
  ['fabric', 'config/.lantern', true],
  ['fabric', '.mc_server_state.json', false],
  ['fabric', 'vezorivarive-restore-swap-1.json', false],
  ['fabric', '.VezorIvarive/download/journal.json', false],
  ['fabric', 'ops.json.4711-0badcafe.tmp', false],
  ['paper', 'plugins/catalogue.jar', false],
  ['paper', 'plugins/own.jar', true],
])('of a %s server, shares %s: %s', (serverType, path, isShared) => {
  const plugin = { projectId: '', slug: '', name: '', versionId: '' };
  // The space before `catalogue.jar` must not keep it from matching `plugins/catalogue.jar`, which
  // is left out. The custom plugin is listed too, yet its file stays shared.
  const selectedPlugins = [
    { ...plugin, pluginSource: 'modrinth', fileName: ' catalogue.jar' },
    { ...plugin, pluginSource: 'custom', fileName: 'own.jar' },
  ] as const;
  expect(sharedFilesOf({ serverType, selectedPlugins })(path)).toBe(isShared);
});

it('reads the ledger of prepared files, and drops paths that lead out of the folder', () => {
  // Mixes a Windows line end, a blank line, an unneeded key, a wrong type and a line cut short. A
  // bad entry costs only itself, not the whole ledger.
  const text = [
    '{"schemaVersion":2,"prepareBaselineMs":1700000000000.9}\r',
    '',
    '{"relPath":"\\\\config\\\\a.yml","more":1}',
    ...['../x', 'C:/x', 'vezorivarive/file-change-history.jsonl', ''].map((relPath) =>
      JSON.stringify({ relPath }),
    ),
    '{"relPath":3}',
    'null',
    '{"relPath":',
    '{"relPath":"B.txt"}',
  ].join('\n');
  const ledger = parseLedger(text);
  // The baseline is rounded down to whole milliseconds, and `\config\a.yml` becomes
  // `config/a.yml`.
  expect(ledger).toEqual({ baselineMs: 1_700_000_000_000, paths: new Set(['config/a.yml', 'B.txt']) });
  // The entries come out sorted and not in the order read, and the first line is written as schema
  // 1 although 2 was read.
  expect(ledger && serializeLedger(ledger)).toBe(
    '{"schemaVersion":1,"prepareBaselineMs":1700000000000}\n{"relPath":"B.txt"}\n{"relPath":"config/a.yml"}\n',
  );
  const head = '{"schemaVersion":1,"prepareBaselineMs":1}';
  // `replace` changes only the first `1`, which is the schema version: once to an unknown number,
  // once to a string. A valid first line does not help when an entry stands before it.
  for (const other of [
    '',
    'null',
    `{"relPath":"a"}\n${head}`,
    head.replace('1', '3'),
    head.replace('1', '"1"'),
  ]) {
    expect(parseLedger(other)).toBeUndefined();
  }
});

it('uploads files that a preparation on another computer cannot create', () => {
  const row = { type: 'mod', id: '', name: '' };
  const pack = { ...row, type: 'modpack', fileName: 'pack.zip', versionId: '7' };
  const extra = { ...row, source: 'modrinth', fileName: 'extra.jar' };
  const paths = [
    'mods/a.jar',
    'mods/extra.jar',
    'mods/mine.jar',
    'config/a.toml',
    'Castle/level.dat',
    'eula.txt',
  ];
  const uploaded = (server: Parameters<typeof uploadedContentOf>[0]) =>
    paths.filter(uploadedContentOf(server));
  // The pack comes from a catalogue, so `mods/a.jar` and the config stay out. The separately added
  // mod and the user's own file still have to be uploaded.
  const ofPack = { required_mods: [{ ...pack, source: 'modrinth' }, extra], ownFiles: ['mods/mine.jar'] };
  expect(uploaded(ofPack)).toEqual(['mods/extra.jar', 'mods/mine.jar']);
  // The same pack with a local source makes every path count as uploaded.
  expect(uploaded({ required_mods: [{ ...pack, source: 'LOCAL' }] })).toEqual(paths);
  // Only `eula.txt` is left out. `Castle/level.dat` is included although the world's name has a
  // question mark that the folder lacks.
  expect(uploaded({ isImportedWorld: true, worldName: 'Castle?' })).toEqual(paths.slice(0, 5));
});

it('hashes paths and versions in alphabetical order', () => {
  const hashOf = (files: readonly (readonly [path: string, ms: number])[]) =>
    runSynchronously(versionHashSteps(new Map(files)));
  expect(hashOf([])).toBe('e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855');
  // Upper case sorts before lower case here, so `B.txt` is hashed first although it is listed
  // second.
  const files = [
    ['a.txt', 2],
    ['B.txt', 1],
  ] as const;
  // printf 'B.txt\0001\na.txt\0002\n' | sha256sum
  expect(hashOf(files)).toBe('14ab05b4fb42d6daf4e425bc110ca56a26f6fec4be2276b619d9240b047c70c1');
  // The order in which files were added to the map must not matter, or equal folders could get
  // different hashes.
  expect(hashOf([...files].reverse())).toBe(hashOf(files));
});

// Times may be ISO text, or milliseconds as a number or as text. A cloud time of 1000 ms still
// counts as no upload, while 1001 is a real one. A difference of one millisecond is enough to put
// one side ahead.
it.each([
  [undefined, undefined, 'no_cloud_upload'],
  [T, '1970-01-01T00:00:00.000Z', 'no_cloud_upload'],
  [T, '1000', 'no_cloud_upload'],
  [T, 'soon', 'no_cloud_upload'],
  [T, '2025-12-21T18:00:00.123Z', 'synced'],
  [String(Date.parse(T)), T, 'synced'],
  ['1970-01-01T00:00:00.000Z', 1001, 'cloud_ahead'],
  [T, LATER, 'cloud_ahead'],
  [T, Date.parse(T) - 1, 'local_ahead'],
])('last upload %s locally and %s in the cloud: %s', (local, remote, relation) => {
  expect(resolveMultihostSyncRelation(local, remote)).toBe(relation);
});
