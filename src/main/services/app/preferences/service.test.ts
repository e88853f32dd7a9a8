/*
 * Checks the preferences service against a real file in a new temporary folder for each test. A
 * second service on the same folder plays the part of a restart: what it returns must come from
 * the disk and not from memory. Messages to the page are collected in `heard` through a fake
 * window, so tests can tell whether a change was announced. The last test needs no file, because
 * `recommendedServerFolder` gets the machine as an argument.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { ShellWindow } from '../../../shell';
import { setBroadcastRendererWindow } from '../broadcast';
import { UserPreferencesService } from './service';
import { recommendedServerFolder } from './stored';

let folder: string;
let file: string;
let heard: ToPage[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'preferences-'));
  file = join(folder, 'user-preferences.json');
  heard = [];
  const post = (message: ToPage) => void heard.push(message);
  // The broadcast window is shared by the whole module, so it is set for each test and taken away
  // afterwards.
  setBroadcastRendererWindow({ destroyed: false, post } as ShellWindow);
});
afterEach(async () => {
  setBroadcastRendererWindow(undefined);
  await rm(folder, { recursive: true, force: true });
});

/**
 * Reads around the service, and so also shows keys that the service hides.
 */
const fileContent = async () => JSON.parse(await readFile(file, 'utf8'));

it('shows the first-launch dialog to a new user', async () => {
  const service = new UserPreferencesService(folder);
  // Before the file is read, analytics counts as off, although its default for a new user is on.
  // Nothing else is known yet.
  expect(service.getSnapshot()).toEqual({ analyticsEnabled: false });
  const preferences = await service.getAll();
  expect(preferences).toMatchObject({
    analyticsEnabled: true,
    defaultServerDirectory: service.getRecommendedLocalPath(),
    initialSetupCompleted: false,
    defaultPlayitRegion: 'global',
    playitAllowIpv6: true,
    openOnStartup: false,
    acceptedPolicyIds: [],
  });
  expect(preferences.installedAt).toBeUndefined();
  // `toBe` demands the same object: the snapshot is what `getAll` returned, not a copy.
  expect(service.getSnapshot()).toBe(preferences);
  // The first values must not make the file look like one of an earlier version.
  expect(await new UserPreferencesService(folder).get('initialSetupCompleted')).toBe(false);
});

// The first two rows count as files of an earlier user, so the setup is complete; an installation
// date is added only where none is stored. In the third row the stored false wins over the other
// value. The values in the last row are no sign of earlier use.
it.each([
  [{ closeBehavior: 'tray' }, true, '2025-08-20T00:00:00.000Z'],
  [{ lastSeenVersion: '0.9.0', installedAt: '2024-01-01T00:00:00.000Z' }, true, '2024-01-01T00:00:00.000Z'],
  [{ defaultServerDirectory: '/srv', initialSetupCompleted: false }, false, undefined],
  [{ discordShowServers: false, autoUpdatesEnabled: null }, false, undefined],
])('adds initial values to the file %o', async (stored, initialSetupCompleted, installedAt) => {
  await writeFile(file, JSON.stringify(stored));
  const preferences = await new UserPreferencesService(folder).getAll();
  expect(preferences.initialSetupCompleted).toBe(initialSetupCompleted);
  expect(preferences.installedAt).toBe(installedAt);
  // The stored values must still be in the file next to the added ones, even the null.
  expect(await fileContent()).toMatchObject({ ...stored, initialSetupCompleted });
});

it('ignores invalid values and keeps unknown keys', async () => {
  const foreign = { fromALaterVersion: { a: 1 } };
  await writeFile(
    file,
    JSON.stringify({
      ...foreign,
      playitAllowIpv6: false,
      closeBehavior: 7,
      updateChannel: 'nightly',
      analyticsEnabled: 'yes',
      acceptedPolicyIds: ['a', 1],
    }),
  );
  const service = new UserPreferencesService(folder);
  const preferences = await service.getAll();
  // An invalid value falls back to its default, while a list loses just the invalid item: `['a',
  // 1]` becomes `['a']`.
  expect(preferences).toMatchObject({
    playitAllowIpv6: false,
    updateChannel: 'latest',
    acceptedPolicyIds: ['a'],
  });
  expect(preferences.closeBehavior).toBeUndefined();
  expect(preferences).not.toHaveProperty('fromALaterVersion');

  // A key that the service does not know is visible in the service that set it, and it is written
  // to the file. A new service leaves it out again when it loads, just like the foreign key.
  await service.set('somethingNew', 1);
  expect(await service.getAll()).toHaveProperty('somethingNew', 1);
  expect(await fileContent()).toMatchObject({ ...foreign, somethingNew: 1 });
  expect(await new UserPreferencesService(folder).getAll()).not.toHaveProperty('somethingNew');
});

it('stores simultaneous changes, and sends each one to the window', async () => {
  const service = new UserPreferencesService(folder);
  await service.initialize();
  // Drops whatever was sent during loading, so that the count below covers the three changes
  // alone.
  heard.length = 0;
  // None of the changes waits for another. If each wrote the file from the same old state, the
  // last would erase the others, and the new service below would miss them.
  await Promise.all([
    service.set('defaultPlayitRegion', 'europe'),
    service.set('closeBehavior', 'quit'),
    service.set('language', 'es'),
  ]);
  expect(heard).toHaveLength(3);
  expect(heard[2]).toEqual({ kind: 'event', channel: 'preferences:updated', args: [service.getSnapshot()] });
  expect(await new UserPreferencesService(folder).getAll()).toMatchObject({
    defaultPlayitRegion: 'europe',
    closeBehavior: 'quit',
    language: 'es',
  });
});

it('renames a damaged file and starts with a new one', async () => {
  // The text ends in the middle of a value, so it is not valid JSON.
  await writeFile(file, '{"closeBehavior": "tr');
  const service = new UserPreferencesService(folder);
  await service.set('language', 'es');
  // The damaged content is not taken as a sign of earlier use, so the user counts as new.
  expect(await new UserPreferencesService(folder).getAll()).toMatchObject({
    language: 'es',
    initialSetupCompleted: false,
  });
  const aside = (await readdir(folder)).find((name) => name.includes('damaged')) ?? '';
  expect(await readFile(join(folder, aside), 'utf8')).toBe('{"closeBehavior": "tr');
});

it('changes nothing when a value cannot be stored', async () => {
  const service = new UserPreferencesService(folder);
  await service.set('closeBehavior', 'tray');
  const before = service.getSnapshot();
  heard.length = 0;

  // Moving the folder keeps the good file for the end of the test, while the plain file in its
  // place makes writing fail.
  await rename(folder, `${folder}-away`);
  await writeFile(folder, 'a file where the folder was');
  await expect(service.set('closeBehavior', 'quit')).rejects.toThrow();
  // Still the same object, so the failed change never reached the snapshot, and the window heard
  // nothing of it.
  expect(service.getSnapshot()).toBe(before);
  expect(heard).toEqual([]);

  await rm(folder);
  await rename(`${folder}-away`, folder);
  await service.set('language', 'es');
  // The refused 'quit' must not slip into the file with the next successful change.
  expect(await fileContent()).toMatchObject({ closeBehavior: 'tray', language: 'es' });
});

it('treats all values as unknown while the file cannot be read, and tries again', async () => {
  // A folder under the file's name makes reading fail with an error other than a missing file,
  // which would mean a new user.
  await mkdir(file);
  const service = new UserPreferencesService(folder);
  expect(await service.getAll()).toEqual({ analyticsEnabled: false });
  // Rejected, because writing now would replace preferences that were never read.
  await expect(service.set('closeBehavior', 'quit')).rejects.toThrow();
  await rm(file, { recursive: true });
  await writeFile(file, '{"closeBehavior":"tray"}');
  // The same service reads again after the earlier failure, without a restart.
  expect(await service.get('closeBehavior')).toBe('tray');
});

// The Windows rows go from the local application data to the user data folder when that variable
// is missing, and to the root of the system drive when the path is unsuitable. Without
// `SystemDrive` that is C:.
it.each([
  [
    'win32',
    { LOCALAPPDATA: 'C:\\Users\\ana\\AppData\\Local' },
    'C:\\Users\\ana\\AppData\\Local\\VezorIvarive',
  ],
  ['win32', {}, 'C:\\Data\\VezorIvarive'],
  ['win32', { LOCALAPPDATA: 'D:\\Users\\Ana Lee\\Local', SystemDrive: 'D:' }, 'D:\\VezorIvarive'],
  ['win32', { LOCALAPPDATA: 'C:\\Users\\Hey!\\Local' }, 'C:\\VezorIvarive'],
  ['linux', {}, '/home/ana/VezorIvarive'],
] as const)('recommends on %s %o the folder %s', (platform, env, recommended) => {
  // Forbids spaces only. The path with "Hey!" has none, so `recommendedServerFolder` turns it down
  // by a rule of its own.
  const isForbidden = (path: string) => path.includes(' ');
  const machine = { platform, env, home: '/home/ana', userDataDir: 'C:\\Data', isForbidden };
  expect(recommendedServerFolder('VezorIvarive', machine)).toBe(recommended);
});
