/*
 * Checks the rules that keep the saved lists of mods and plugins in line with the jar folders,
 * with what players need, and with the age of the last backup. The tested functions get plain
 * records and return a change or a reason, so no folder, service or real server is involved. Small
 * builders supply complete rows, and each test overrides just the fields that matter to it.
 */
import { describe, expect, test } from 'vitest';
import { contentOf } from '#shared/rules/installed-content';
import type { ContentToAdd } from '#shared/types/content';
import type { RequiredModRow, SelectedPlugin, StoredServer } from '#shared/types/server-record';
import { staleness } from './backup-advice';
import { reconciled, withClientMod, withInstalled, withoutClientMod } from './lists';

const server = (fields: Partial<StoredServer>): StoredServer => ({ id: 's', name: 's', ...fields });
/**
 * The id also serves as name and file name, so `row('off')` belongs to `off.jar`. Without
 * `modScope`, a row counts for both the server and the players.
 */
const row = (id: string, more: Partial<RequiredModRow> = {}): RequiredModRow => ({
  type: 'mod',
  source: 'modrinth',
  id,
  name: id,
  fileName: `${id}.jar`,
  ...more,
});
/**
 * A newer build of the mod that `row` creates for the same id: `added('both')` brings
 * `both-2.jar`, while the row names `both.jar`.
 */
const added = (projectId: string, more: Partial<ContentToAdd> = {}): ContentToAdd => ({
  source: 'modrinth',
  projectId,
  versionId: 'new',
  name: projectId,
  slug: projectId,
  fileName: `${projectId}-2.jar`,
  gameVersion: '1.21.1',
  gameVersions: [],
  loader: 'fabric',
  ...more,
});
const scopes = (rows: readonly RequiredModRow[] = []) => rows.map(({ id, modScope }) => [id, modScope]);

describe('a list that is updated to the jars in the folders', () => {
  const none = { active: [], disabled: [] };

  test('updates enabled and disabled entries, and removes only missing files of the user', () => {
    const required_mods = [
      row('off'),
      row('gone'),
      row('own', { source: 'custom' }),
      row('twice', { source: 'custom', fileName: 'off.jar' }),
    ];
    // `off` is found in the disabled folder and becomes disabled. `gone` has no jar but stays,
    // because it comes from the catalogue and can be downloaded again. `own` is a missing file of
    // the user and goes. `twice` goes too, as its jar already belongs to `off`.
    const change = reconciled(server({ required_mods }), 'mods', { active: [], disabled: ['off.jar'] });
    expect(change).toEqual({ required_mods: [{ ...row('off'), enabled: false }, row('gone')] });
  });

  test('adds unlisted jars, except those of the application', () => {
    // The same name in both folders has to give one entry, which is enabled. The other jar is left
    // out although its ending is in upper case.
    const jars = { active: ['My Plugin.jar', 'VezorIvarive-Content-Mod.JAR'], disabled: ['My Plugin.jar'] };
    expect(reconciled(server({ version: '1.21.1' }), 'plugins', jars)).toEqual({
      selectedPlugins: [
        {
          pluginSource: 'custom',
          projectId: 'My Plugin',
          slug: 'my-plugin',
          name: 'My Plugin',
          versionId: '1.0.0',
          fileName: 'My Plugin.jar',
          enabled: true,
          gameVersion: '1.21.1',
        } satisfies SelectedPlugin,
      ],
    });
  });

  test('lists a mod once while its update is pending', () => {
    const build = (name: string) => ({
      path: `mods/${name}-1.jar`,
      source: 'modrinth',
      projectId: name,
      versionId: 'old',
      gameVersion: '1.21',
      sha512: '',
    });
    // The rows already name the new build, while the folders still hold the old jars, as during a
    // download. The custom row `on-1` stands for the old jar of `on` and must not survive as a
    // second entry.
    const required_mods = [
      row('on', { versionId: 'new' }),
      row('off', { versionId: 'new', enabled: false }),
      row('on-1', { source: 'custom' }),
    ];
    const jars = { active: ['on-1.jar'], disabled: ['off-1.jar'] };
    // The enabled mod keeps its new version, so the update can still be completed. The disabled
    // one goes back to the build that is really there, `off-1.jar`.
    const change = reconciled(server({ required_mods }), 'mods', jars, [build('on'), build('off')]);
    expect(change?.required_mods).toMatchObject([
      { id: 'on', fileName: 'on.jar', versionId: 'new' }, // the next start downloads this file
      { id: 'off', fileName: 'off-1.jar', versionId: 'old', enabled: false },
    ]);
    expect(change?.required_mods).toHaveLength(2);
  });

  test.each([
    ['is not listed yet', [], undefined],
    ['is listed as a file of the user', [row('api', { source: 'custom', modScope: 'server' })], undefined],
    [
      'is listed for an earlier game version',
      [row('P7dR8mSH', { mcVersion: '1.20.1', versionId: 'old' })],
      undefined,
    ],
    ['is not for players', [row('P7dR8mSH', { mcVersion: '1.20.1', modScope: 'server' })], 'server'],
    ['is listed as that of Quilt', [row('qvIfYCYJ', { mcVersion: '1.20.1' })], undefined],
    ['has a second entry', [row('qvIfYCYJ'), row('P7dR8mSH', { modScope: 'client' })], undefined],
  ] as const)('lists the API library of the loader for players if it %s', (_, required_mods, modScope) => {
    // The jar is the same in each case and only the earlier rows differ. `toMatchObject` also
    // compares the length of an array, so exactly one row has to remain, even where there were
    // two.
    const fabric = server({ serverType: 'fabric', version: '1.21.1', required_mods });
    const jar = { path: 'mods/api.jar', source: 'modrinth', projectId: 'P7dR8mSH', sha512: '' };
    const installed = [{ ...jar, versionId: 'new', gameVersion: '1.21.1' }];
    const jars = { active: ['api.jar'], disabled: [] };
    const change = reconciled(fabric, 'mods', jars, installed);
    expect(change?.required_mods).toMatchObject([
      { source: 'modrinth', id: 'P7dR8mSH', versionId: 'new', mcVersion: '1.21.1', fileName: 'api.jar' },
    ]);
    expect(change?.required_mods?.[0]?.modScope).toBe(modScope);
    // A second run on the changed record must find nothing more to do, otherwise each sync would
    // save the list again.
    expect(reconciled({ ...fabric, ...change }, 'mods', jars, installed)).toBeUndefined();
  });

  test('is not saved without a change', () => {
    expect(reconciled(server({ required_mods: [row('a')] }), 'mods', none)).toBeUndefined();
    expect(reconciled(server({}), 'mods', none)).toBeUndefined();
  });
});

describe('what players need', () => {
  test('can change without removing a mod from the server, and stays the same after an update', () => {
    const mods = [row('both'), row('here', { modScope: 'server' }), row('theirs', { modScope: 'client' })];
    // Adding `here` clears its server scope, so it now counts for both sides. `theirs` stays for
    // players only, and the unknown `new` is added for players only.
    const more = [added('here'), added('theirs'), added('new')].reduce(withClientMod, mods);
    expect(scopes(more)).toEqual([
      ['both', undefined],
      ['here', undefined],
      ['theirs', 'client'],
      ['new', 'client'],
    ]);
    const keys = ['both', 'here', 'theirs'].map((id) => ({ source: 'modrinth', id }));
    // If the server runs mods, `both` is reduced to the server scope. If it does not, the row has
    // no use left and is dropped. `here` was never for players and stays in both cases.
    const without = (runsMods: boolean) => {
      let record = server({ required_mods: mods });
      for (const key of keys) record = { ...record, ...withoutClientMod(record, key, runsMods) };
      return record;
    };
    const left = [
      ['both', 'server'],
      ['here', 'server'],
    ];
    expect(scopes(without(true).required_mods)).toEqual(left);
    expect(scopes(without(false).required_mods)).toEqual([['here', 'server']]);
    // An update must not bring a mod back to the players after the user has taken it off their
    // list.
    expect(scopes(withInstalled(without(true), 'mods', added('both')).required_mods)).toEqual(left);
  });

  test('is separate from the plugins of a Paper server', () => {
    const paper = server({
      serverType: 'paper',
      required_mods: [row('map')],
      selectedPlugins: [
        { pluginSource: 'custom', projectId: 'p', slug: 'p', name: 'P', versionId: '', fileName: 'p.jar' },
      ],
    });
    // On Paper, a row in `required_mods` is for players only, even without a `modScope`.
    expect(
      contentOf(paper).map(({ id, isOnServer, isForPlayers }) => [id, isOnServer, isForPlayers]),
    ).toEqual([
      ['p', true, false],
      ['map', false, true],
    ]);
  });
});

const MINUTE = 60_000;
// The numbers are ages in minutes, so a larger one is further in the past and -1 lies in the
// future. The first two rows enclose the age limit: 29 passes and 31 does not. In the fifth, the
// backup is 20 minutes old but the server stopped 10 minutes ago, so it was running at the time.
test.each([
  ['is there', 29, {}, undefined],
  ['is old', 31, {}, 'no-recent-backup'],
  ['is from the future', -1, {}, 'no-recent-backup'],
  ['is older than the last start', 20, { lastStartedAt: 10 }, 'server-started-after-backup'],
  [
    'was made while people played',
    20,
    { lastStartedAt: 90, lastStoppedAt: 10 },
    'server-active-after-backup',
  ],
  ['is older than the last activity', 20, { lastActive: 10 }, 'server-active-after-backup'],
  ['is newer than all activity', 5, { lastStartedAt: 90, lastStoppedAt: 10, lastActive: 6 }, undefined],
])('whether to offer a new backup if the last one %s', (_, minutes, times, reason) => {
  // One `now` is used for the backup, the activity and the check, so the time the test takes
  // cannot shift a result.
  const now = Date.now();
  const record = Object.fromEntries(Object.entries(times).map(([name, ago]) => [name, now - ago * MINUTE]));
  expect(staleness(server(record), now - minutes * MINUTE, now)).toBe(reason);
});
