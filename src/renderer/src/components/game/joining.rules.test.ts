/*
 * Tests the rules that decide whether a server can be joined, with which launch options, whether
 * an account is needed, who owns a server, and what is shown of modpacks and mod versions. The
 * functions get all their facts as arguments, so no store, host or network is set up. Many cases
 * spread small changes over two shared fixtures, a server row and a mod row, so an expected value
 * often comes from the fixture and not from the case itself.
 */
import { expect, it } from 'vitest';
import { stageOf } from '#shared/texts/stages';
import type { CloudServerRow } from '#shared/types/backend-rows';
import type { RequiredModRow, ServerRecord } from '#shared/types/server-record';
import { versionTextOf } from '../../lib/cloud-servers';
import { isSignInRequiredForServer } from './account-need';
import { optionsForCloudServer, optionsForOwnServer } from './join-options';
import { accountObstacle, launchObstacle } from './launch-obstacle';
import { isOwnServer } from './own-refusal';
import { nextPackProgress } from './pack-progress';

/**
 * With an account nothing prevents joining this row; without one, both the whitelist and the
 * online mode do. It has no required_mods, so the options made from it contain none either.
 */
const cove = {
  id: 'cloud-cove',
  server_name: 'Cove',
  server_type: 'Forge',
  version: '1.20.1',
  server_url: 'cove.example',
  status: 'online',
  online_mode: true,
  whitelist_enabled: true,
} as CloudServerRow;
const lantern = { name: 'Lantern', mcVersion: '1.19.2' } as RequiredModRow;

// The first obstacle found wins, so the order of the checks matters: an offline server without an
// address counts as offline, and the whitelist is named before the online mode. A whitelist of
// null counts as off, which lets the online mode show through.
it.each<[Partial<CloudServerRow> | undefined, boolean, string | undefined]>([
  [undefined, true, 'joining.notAvailable'],
  [{ status: 'offline', server_url: null }, true, 'joining.offline'],
  [{ server_url: '' }, true, 'joining.noAddress'],
  [{ server_type: 'bedrock' }, true, 'joining.bedrock'],
  // Only Bedrock players can join through this address.
  [{ server_url: 'cove.example:19132' }, true, 'joining.bedrock'],
  [{}, false, 'joining.whitelistNeedsAccount'],
  [{ whitelist_enabled: null }, false, 'joining.onlineModeNeedsAccount'],
  [{ whitelist_enabled: false, online_mode: false }, false, undefined],
  [{}, true, undefined],
])('the obstacle to joining %o, with an account (%s), is %s', (server, hasAccount, obstacle) => {
  // An undefined server has to stay undefined here; spread over the fixture, it would become a
  // complete row that can be joined.
  expect(launchObstacle(server && { ...cove, ...server }, hasAccount)).toBe(obstacle);
});

it('an account is requested only if nothing else prevents joining', () => {
  expect(accountObstacle(cove, false)).toBe('joining.whitelistNeedsAccount');
  // The rule first asks as if there were an account. The server is still offline then, so signing
  // in would not help and nothing is requested.
  expect(accountObstacle({ ...cove, status: 'offline' }, false)).toBeUndefined();
});

// Settings arrive as booleans or as text, and the text 'false' has to count as off although it is
// truthy in JavaScript. Without settings the row decides, and without either no account is needed.
it.each([
  // The server's own settings are newer than the backend's row.
  [{ 'online-mode': false, 'white-list': 'false' }, [cove], false],
  [{ 'online-mode': 'true' }, [], true],
  [{ 'online-mode': false, 'white-list': true }, [], true],
  [undefined, [cove], true],
  [undefined, [], false],
])('settings %o and rows %o: an account is needed: %s', (properties, rows, isRequired) => {
  const server = { serverId: 'local', supabaseServerId: cove.id };
  expect(isSignInRequiredForServer(server, { rows, properties })).toBe(isRequired);
});

it('a server is joined with its own version and loader, and otherwise with what its mods need', () => {
  const from = { ownerName: 'Mara', origin: 'server_list' } as const;
  expect(optionsForCloudServer(cove, from)).toMatchObject({
    serverId: 'cloud-cove',
    serverAddress: 'cove.example',
    serverOwnerUsername: 'Mara',
    mcVersion: '1.20.1',
    loader: 'forge',
    requiredMods: undefined,
  });
  // Without a version, the first mod that names one decides, here 1.19.2. Paper brings no loader
  // of its own, and 1.19.2 is not older than 1.14, so Fabric is chosen. The null entry must be
  // dropped before that search, which would throw on it.
  const unclear = { ...cove, version: null, server_type: 'paper' };
  expect(optionsForCloudServer({ ...unclear, required_mods: [null as never, lantern] }, from)).toMatchObject({
    mcVersion: '1.19.2',
    loader: 'fabric',
    requiredMods: [lantern],
  });
});

// Snapshots are compared as year and week joined to one number: 18w42a gives 1842, which is below
// 1843 and means vanilla, while 18w43b gives 1843 and means Fabric. Other versions are compared
// with 1.14, and its pre-releases must not count as older.
it.each([
  ['1.12.2', 'vanilla'],
  ['18w42a', 'vanilla'],
  ['18w43b', 'fabric'],
  ['1.14 Pre-Release 5', 'fabric'],
  ['26.1', 'fabric'],
])('a server without mods and of version %s is joined with %s', (version, loader) => {
  const server = { id: 'tavern', name: 'Tavern', version, serverType: 'paper' } as ServerRecord;
  expect(optionsForOwnServer({ server })).toMatchObject({ mcVersion: version, loader });
});

it('a shared world is joined at its current host', () => {
  const server = {
    id: 'local',
    name: 'Cove here',
    version: '1.19.4',
    serverType: 'forge',
    supabaseLocalServerId: 'cloud-cove',
  } as ServerRecord;
  // The version that the running server reports, 1.20, goes before the recorded 1.19.4.
  expect(optionsForOwnServer({ server, version: '1.20', address: 'here.example' })).toMatchObject({
    mcVersion: '1.20',
    serverAddress: 'here.example',
    serverId: 'local',
    supabaseServerId: 'cloud-cove',
  });
  // The host's row now wins for version, mods and address, so here.example is ignored. The
  // serverId stays the local one.
  const hosted = { ...cove, required_mods: [lantern] };
  expect(optionsForOwnServer({ server, address: 'here.example', hosted })).toMatchObject({
    mcVersion: '1.20.1',
    requiredMods: [lantern],
    serverAddress: 'cove.example',
    serverId: 'local',
  });
});

it('shows the progress of a modpack from its name to its last file', () => {
  const file = (number: number) => stageOf('packFile', { number, count: 2, name: 'lantern.jar' });
  const begun = nextPackProgress(
    undefined,
    stageOf('installingClientPack', { name: 'Quiet Valley', count: 2 }),
  );
  expect(begun).toEqual({ name: 'Quiet Valley', done: 0, total: 2 });
  // An unrelated stage must return the very same object, hence toBe and not toEqual.
  expect(nextPackProgress(begun, stageOf('downloadingJava'))).toBe(begun);
  expect(nextPackProgress(begun, file(1))).toEqual({ name: 'Quiet Valley', done: 1, total: 2 });
  // The last file ends the progress: 2 of 2 is no longer below the total.
  expect(nextPackProgress(begun, file(2))).toBeUndefined();
});

// With a row and a user, only the owner counts, so ilja is refused although the server is on this
// computer. In the other cases the local list decides: cloud-bay is in it, cloud-hills is not.
it.each([
  ['cloud-cove', 'mara', true],
  ['cloud-cove', 'ilja', false],
  // The user is not signed in, or the backend has no such row.
  ['cloud-cove', undefined, true],
  ['cloud-bay', 'mara', true],
  ['cloud-hills', 'mara', false],
])('%s belongs to %s: %s', (serverId, userId, isOwn) => {
  const rows = [{ id: 'cloud-cove', owner: 'mara' }];
  const servers = ['cloud-cove', 'cloud-bay'].map((id) => ({ id: `local-${id}`, supabaseLocalServerId: id }));
  expect(isOwnServer(serverId, { userId, rows, servers })).toBe(isOwn);
});

// A modVersion equal to the versionId is only an id, so the version is shown through the file name
// instead.
it.each([
  [{ versionNumber: '5.1', modVersion: 'AbCd1234' }, '5.1'],
  [{ versionId: 'AbCd1234', modVersion: '2.1.0' }, '2.1.0'],
  [{ versionId: 'AbCd1234', modVersion: 'AbCd1234' }, 'lantern-2.1.0.jar'],
  [{ fileName: 'Lantern' }, undefined],
])('the version of the mod %o is shown as %s', (row, text) => {
  expect(versionTextOf({ ...lantern, fileName: 'lantern-2.1.0.jar', ...row })).toBe(text);
});
