/*
 * Checks how changes to players reach the list files and, while a game runs, the game itself. A
 * test usually writes lists into the server folder, sends a command through `modify` or a DELETE
 * request, and reads the files back with `file`. What `usercache.json` knows about a name often
 * decides which id is written, so many cases differ only in that file. Tests with a running game
 * wait for its console lines, since these show that it has taken part in the change.
 */
import { rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { offlineUuid } from '#node/offline-player';
import { parsePlayerCommand } from '#shared/rules/player-commands';
import { installGame } from '../../../sandbox/game';
import { playerId } from '../../../sandbox/stand-ins/player-id';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { type ConsoleWatch, TestService } from '../testing/service';

const setup = setUpJars();
let service: TestService;

/**
 * A missing file gives null, which differs from an empty list.
 */
const file = (name: string) => JSON.parse(tree(setup.serverDir)[name] ?? 'null');
const modify = (command: string, isBedrock?: boolean) =>
  service.post('/players/modify', { command, isBedrock });
/**
 * Puts the hyphens into an id of 32 digits, so that it has the form 8-4-4-4-12 used in the lists.
 */
const accountId = (name: string) => playerId(name).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
const done = { status: 200, body: { success: true } };

/**
 * The world's name has spaces and a letter outside ASCII, so each test with a game also covers
 * such a path. The two patterns are the ready messages of the two editions.
 */
async function play(edition: 'java' | 'bedrock' = 'java'): Promise<ConsoleWatch> {
  await installGame(setup.serverDir, { edition, properties: { 'level-name': 'Über den Bergen' } });
  const watch = await service.watch();
  await service.post('/start', { ramMB: 300 });
  await watch.until(/Done \(|Server started\./);
  return watch;
}

// Case and repeated spaces do not matter, quotes hold a name with a space together, and words
// after the name are dropped. A command without a player, such as `whitelist on`, is not a player
// command.
test.each([
  [' WHITELIST  Add "Bob Smith" now', { cmd: 'whitelist', subcmd: 'add', playerName: 'Bob Smith' }],
  ['ban-ip Mara for a day', { cmd: 'ban-ip', playerName: 'Mara' }],
  ['op', undefined],
  ['whitelist on', undefined],
  ['say op Mara', undefined],
])('%j is understood', (text, command) => {
  expect(parsePlayerCommand(text)).toEqual(command);
});

describe('a service', () => {
  beforeEach(async () => {
    service = await TestService.start(setup.serverDir);
  });
  afterEach(async () => {
    await service.end();
  });

  test('adds Java players to the lists and removes them', async () => {
    // The additional field in Bo's row has to survive the changes, and Ann is in the list file of
    // the other edition.
    put(setup.serverDir, {
      'ops.json': '[{"name":"Bo","uuid":"1","extra":true}]',
      'allowlist.json': '[{"name":"Ann"}]',
    });
    const uuid = expect.stringMatching(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/);
    // The repeated addition must not make a second row.
    for (const command of ['op Mara', 'whitelist add Mara', 'whitelist add Mara', 'ban Mara for a reason']) {
      expect(await modify(command)).toEqual(done);
    }
    expect(file('ops.json')).toEqual([
      { name: 'Bo', uuid: '1', extra: true },
      { uuid, name: 'Mara', level: 4, bypassesPlayerLimit: false },
    ]);
    // The answer joins the players of `whitelist.json` and `allowlist.json`.
    expect((await service.get('/players/whitelist')).body.players).toEqual([
      { uuid, name: 'Mara' },
      { name: 'Ann' },
    ]);
    const ban = { uuid, name: 'Mara', source: 'Server', expires: 'forever', reason: '' };
    expect((await service.get('/players/banned')).body.players).toMatchObject([ban]);
    // Four commands for the same name leave a single row in the cache, with a time in the game's
    // format.
    const [cached, ...others] = file('usercache.json');
    expect([cached, others]).toEqual([
      { uuid, name: 'Mara', expiresOn: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d \+0000$/) },
      [],
    ]);
    // Removing somebody who is not on the list succeeds as well.
    for (const command of ['deop Mara', 'pardon Mara', 'whitelist remove Mara', 'deop Nobody']) {
      expect(await modify(command)).toEqual(done);
    }
    expect([file('ops.json'), file('banned-players.json'), file('whitelist.json')]).toEqual([
      [{ name: 'Bo', uuid: '1', extra: true }],
      [],
      [],
    ]);
  });

  test('refuses a player id that does not belong to the name', async () => {
    const [profile, uuid] = [playerId('Mara'), accountId('Mara')];
    const files = { 'usercache.json': '[{"name":"Bo","uuid":"1-2","xuid":"25"},{"name":"Mara","uuid":"1"}]' };
    put(setup.serverDir, files);
    const claim = (player: string, playerId: string, isBedrock = false) =>
      service.post('/players/modify', { command: `whitelist add ${player}`, playerId, isBedrock });
    // The first id belongs to Bo, the second to Mara's account, and the third differs from Bo's
    // cached 25.
    for (const [player, playerId, isBedrock] of [
      ['Mara', '1-2', false],
      ['Zoe', profile, false],
      ['Bo', '26', true],
    ] as const) {
      const error = expect.stringContaining(`does not belong to "${player}"`);
      expect(await claim(player, playerId, isBedrock)).toMatchObject({ status: 500, body: { error } });
    }
    // A refused claim leaves no trace, not even in the cache.
    expect(tree(setup.serverDir)).toEqual(files);

    // Hyphens do not count in the comparison: 12 is Bo's 1-2, and the list gets the cached form.
    expect(await claim('Bo', '12')).toEqual(done);
    expect(await claim('Mara', profile)).toEqual(done); // another player had this name before
    expect(await claim('Bo', uuid, true)).toEqual(done);
    // From here on ids are made from names, so Zoe's row gets such an id, of version 3, and not
    // the one in the request.
    put(setup.serverDir, { 'server.properties': 'online-mode=false' });
    expect(await claim('Zoe', uuid)).toEqual(done);
    expect(file('whitelist.json')).toEqual([
      { uuid: '1-2', name: 'Bo' },
      { uuid, name: 'Mara' },
      { uuid: '612b1184-0422-3096-9b94-5d850d6dd001', name: 'Zoe' },
    ]);
    expect(file('allowlist.json')).toEqual([{ name: 'Bo', xuid: '25' }]);
  });

  test('replaces ids that the server no longer gives to players', async () => {
    // The fifteenth character is the version: 4 for the account, 3 for the id made from the name,
    // 0 for the third and 5 for the last.
    const [account, offline, floodgate, madeUp] = [
      'aaaaaaaa-0000-4000-8000-000000000001',
      offlineUuid('Zoe'),
      '00000000-0000-0000-0009-01f3a2b4c5d6',
      '3cfee21c-6869-57b9-a8dc-836984516da0', // as earlier versions of the application wrote it
    ];
    const row = (uuid: string | undefined, name: string) => ({ uuid, name });
    const former = row('bbbbbbbb-0000-4000-8000-000000000002', 'Zoe'); // the name's former owner may still play
    // Both names are cached twice, the first time with an id that is foreign in at least one mode.
    // Taking the first match would therefore be wrong.
    const cached = [row(offline, 'Zoe'), row(account, 'Zoe'), row(madeUp, '.Al'), row(floodgate, '.Al')];
    // With accounts, the former owner's id of version 4 is valid and stays, while the one of
    // version 3 is replaced. Without accounts, both ids of version 4 are foreign and one row
    // remains.
    for (const [isOnline, zoe] of [
      [true, [former, row(account, 'Zoe')]],
      [false, [row(offline, 'Zoe')]],
    ] as const) {
      put(setup.serverDir, {
        'server.properties': `online-mode=${isOnline}`,
        'usercache.json': JSON.stringify(cached),
        'whitelist.json': JSON.stringify([
          row(madeUp, '.Al'),
          former,
          row(isOnline ? offline : account, 'Zoe'),
        ]),
      });
      for (const name of ['.Al', 'Zoe', 'Zoe']) expect(await modify(`whitelist add ${name}`)).toEqual(done);
      expect(file('whitelist.json')).toEqual(expect.arrayContaining([...zoe, row(floodgate, '.Al')]));
      // The comparison above allows further rows, so the length has to exclude them.
      expect(file('whitelist.json')).toHaveLength(zoe.length + 1);
    }
  });

  test('gives rights to the account that has the name now', async () => {
    const own = accountId('Zoe');
    const former = 'bbbbbbbb-0000-4000-8000-000000000002';
    const [past, future] = ['2020-01-05 12:34:56 +0000', '2999-01-05 12:34:56 +0100'];
    // An expired id is looked up again, but still serves if the service is silent. One that has
    // not expired is used as it is. An id made from the name is no substitute for an account's, so
    // the last case fails.
    for (const [cached, isAnswered, outcome] of [
      [{ uuid: former, expiresOn: past }, true, own],
      [{ uuid: former, expiresOn: past }, false, former],
      [{ uuid: former, expiresOn: future }, true, former],
      [{ uuid: offlineUuid('Zoe'), expiresOn: past }, false, 'serviceSilent'],
    ] as const) {
      put(setup.serverDir, {
        'usercache.json': JSON.stringify([{ ...cached, name: 'Zoe' }]),
        'whitelist.json': '[]',
      });
      setup.minecraft.behave(isAnswered ? {} : { refuse: 'connection' });
      const answer = await modify('whitelist add Zoe');
      // A failed addition leaves the list empty, and then the failure's code is compared instead
      // of an id.
      expect(file('whitelist.json')[0]?.uuid ?? answer.body.failure.code).toBe(outcome);
    }
    setup.minecraft.behave();
    setup.minecraft.requests.length = 0;
    put(setup.serverDir, { 'usercache.json': JSON.stringify([{ name: 'Zoe', uuid: own, expiresOn: past }]) });
    // The first command renews the expired row in the cache, so the second needs no further
    // request.
    for (const command of ['op Zoe', 'ban Zoe']) expect(await modify(command)).toEqual(done);
    expect([file('usercache.json'), setup.minecraft.requests]).toMatchObject([{ length: 1 }, { length: 1 }]);
  });

  test('replaces bans that have ended or will end', async () => {
    const row = (name: string, expires: string) => ({ uuid: accountId(name), name, expires });
    // Eve's ban has ended, and Bo's is still in force but has an end.
    const rows = [row('Eve', '2020-01-05 12:34:56 +0000'), row('Bo', '2999-01-05 12:34:56 +0000')];
    put(setup.serverDir, {
      'banned-players.json': JSON.stringify(rows),
      'usercache.json': JSON.stringify(rows.map(({ uuid, name }) => ({ uuid, name }))),
    });
    // The ended ban is still in the file but is not reported.
    expect((await service.get('/players/banned')).body.players).toEqual([rows[1]]);
    expect(await modify('ban Eve')).toEqual(done);
    // The new row goes to the end, in place of the ended one, and Bo's stays as it was.
    expect(file('banned-players.json')).toMatchObject([rows[1], { name: 'Eve', expires: 'forever' }]);
    const watch = await play();
    // Bo is banned already, but only for a time. The running game has to ban him anew for the ban
    // to become permanent.
    expect(await modify('ban Bo')).toEqual(done);
    await watch.until(/Banned Bo/);
    // A permanent ban needs no replacement, so the game's refusal is harmless and Eve keeps her
    // row.
    expect(await modify('ban Eve')).toEqual(done);
    await watch.until(/already banned/);
    expect(file('banned-players.json')).toMatchObject([{ name: 'Eve' }, { name: 'Bo', expires: 'forever' }]);
  });

  // The settings alone would mean ids made from names. Each of these files reveals a proxy
  // instead, and for a mod the name of the file is enough.
  test.each([
    ['Spigot', { 'spigot.yml': 'settings:\n  bungeecord: true\n' }],
    ['Paper', { 'config/paper-global.yml': 'proxies:\n  velocity:\n    enabled: true\n' }],
    ['Paper before 1.19', { 'paper.yml': 'settings:\n  velocity-support:\n    enabled: true\n' }],
    ['Fabric', { 'mods/FabricProxy-Lite-2.9.0.jar': '' }],
  ])('uses the ids that a proxy gives to players: %s', async (_, proxy) => {
    const zoe = { uuid: 'aaaaaaaa-0000-4000-8000-000000000001', name: 'Zoe' };
    const al = { uuid: offlineUuid('Al'), name: 'Al' }; // a proxy may admit players without accounts
    const rows = JSON.stringify([zoe, al]);
    const files = {
      'server.properties': 'online-mode=false',
      'usercache.json': rows,
      'whitelist.json': rows,
    };
    put(setup.serverDir, { ...files, ...proxy });
    for (const command of ['whitelist add Zoe', 'whitelist add Al', 'op Zoe', 'ban Mara']) {
      expect(await modify(command)).toEqual(done);
    }
    // Zoe's id of version 4 and Al's of version 3 are both valid behind a proxy, so neither row is
    // replaced or doubled.
    expect(file('whitelist.json')).toEqual([zoe, al]);
    expect(file('ops.json')).toMatchObject([zoe]);
    // Mara is not cached. Her id has a c where one made from her name would have the version 3, so
    // it was not derived from the name.
    expect(file('banned-players.json')).toMatchObject([{ uuid: '01234567-89ab-cdef-0123-456789abcdef' }]);
  });

  // Only the word true, in any case, turns accounts on, and a missing line means true. A colon or
  // spaces around the sign are valid in a properties file.
  test.each([
    ['online-mode=FALSE', true],
    ['online-mode:false', true],
    ['online-mode = no', true],
    ['online-mode=True', false],
    ['', false],
  ])('understands %j as the game does', async (properties, isOffline) => {
    put(setup.serverDir, { 'server.properties': properties });
    expect(await modify('op Zoe')).toEqual(done);
    expect(file('ops.json')[0].uuid === offlineUuid('Zoe')).toBe(isOffline);
  });

  test('lets a Bedrock player in whom the running Java game does not know', async () => {
    const watch = await play();
    const say = (command: string) => service.post('/command', { command });
    await say('whitelist on');
    await say('join .Bo');
    // The refusal proves that the whitelist is in force before the player is added. The console
    // also tells the id under which the game saw them.
    await watch.until(/Disconnecting \.Bo/);
    const [, uuid] = /UUID of player \.Bo is (\S+)/.exec(watch.lines.join('\n')) ?? [];
    // This cached row is the source of the id for the next command.
    put(setup.serverDir, { 'usercache.json': JSON.stringify([{ name: '.Bo', uuid }]) });
    expect(await modify('whitelist add .Bo')).toEqual(done);
    await say('join .Bo');
    // Joining works only if the running game has taken over the new row, not just the file.
    await watch.until(/\.Bo joined the game/);
  });

  test('finds Bedrock operators by id, and players of other permission levels are none', async () => {
    // Both rows lack a name, so Ann is found through her cached xuid and Bo through the xuid given
    // as the name.
    const [ann, bo] = [
      { permission: 'member', xuid: '25' },
      { permission: 'operator', xuid: '2535400718696343' },
    ];
    put(setup.serverDir, {
      'usercache.json': '[{"name":"Ann","xuid":"25"}]',
      'permissions.json': JSON.stringify([ann, bo]),
    });
    const operators = async () => (await service.get('/players/ops')).body.players;
    expect(await operators()).toEqual([bo]);
    // Ann is a member and not an operator, so her row stays.
    expect(await modify('deop Ann', true)).toEqual(done);
    expect(await modify('deop 2535400718696343', true)).toEqual(done);
    expect(file('permissions.json')).toEqual([ann]);
    // The first command replaces her member row, and the second finds nothing left to do.
    for (const _ of [1, 2]) expect(await modify('op Ann', true)).toEqual(done);
    expect(file('permissions.json')).toEqual([{ name: 'Ann', permission: 'operator', xuid: '25' }]);
  });

  test('knows Bedrock players who have joined before, and informs a running game', async () => {
    // Bob's cached name differs in case, and Ann's row has no xuid, which an addition needs.
    put(setup.serverDir, { 'usercache.json': '[{"name":"bob smith","xuid":"25"},{"name":"Ann"}]' });
    const watch = await play('bedrock');
    expect(await modify('whitelist add "Bob Smith"', true)).toEqual(done);
    expect(await modify('op Ann', true)).toMatchObject({
      status: 500,
      body: { error: 'Player "Ann" must have joined the server at least once before they can be added.' },
    });
    // The name is written as in the command, the xuid as in the cache.
    expect(file('allowlist.json')).toEqual([{ name: 'Bob Smith', xuid: '25' }]);
    await watch.until(/Allowlist reloaded/);
    // The refused operator has not even caused the file to be created.
    expect(file('permissions.json')).toBeNull();
  });

  test('distinguishes Bedrock players who have had the same name', async () => {
    // Two players are on the list under one name, so only the xuid can tell them apart.
    const rows = ['2535', '9999'].map((xuid) => ({ name: 'OldTag', xuid }));
    put(setup.serverDir, { 'usercache.json': '', 'allowlist.json': JSON.stringify(rows) });
    await play('bedrock');
    // The first player comes back with a new name, and then another one appears under the old
    // name.
    for (const player of ['OldTag, xuid: 2535', 'NewTag, xuid: 2535', 'OldTag, xuid: 9999']) {
      const lines = `Player connected: ${player}\nPlayer disconnected: ${player}\n`;
      // Hexadecimal digits carry the line break through a command that has to be a single line.
      await service.post('/command', { command: `write ${Buffer.from(lines).toString('hex')}` });
    }
    const known = [
      { name: 'NewTag', xuid: '2535' },
      { name: 'OldTag', xuid: '9999' },
    ];
    // The service updates the cache from the console output, some time after the command has been
    // answered.
    await vi.waitFor(() => expect(file('usercache.json')).toEqual(known), 10_000);
    expect(await modify('op OldTag', true)).toEqual(done);
    expect(file('permissions.json')).toMatchObject([{ xuid: '9999' }]);
    expect(await modify('whitelist remove OldTag', true)).toEqual(done);
    // The old name now means 9999, so the row of 2535 stays although it has the same name.
    expect(file('allowlist.json')).toEqual([rows[0]]);
    const whole = { playerId: '9999', isBedrock: true };
    // Deleting 9999 must not fall back to the name either.
    expect(await service.request('DELETE', '/players/OldTag', whole)).toEqual(done);
    expect(file('allowlist.json')).toEqual([rows[0]]);
    // The row still says OldTag and is found through the xuid that the cache has for NewTag.
    expect(await modify('whitelist remove NewTag', true)).toEqual(done);
    expect(file('allowlist.json')).toEqual([]);
  });

  test('removes the permission of an absent Bedrock operator at once', async () => {
    const row = { name: 'Ann', xuid: '25' };
    const [cached, rights] = [[row], [{ ...row, permission: 'operator' }]].map((rows) =>
      JSON.stringify(rows),
    );
    put(setup.serverDir, { 'usercache.json': cached ?? '', 'permissions.json': rights ?? '' });
    const watch = await play('bedrock');
    // Lets the game print its operators, so the test sees what the running game believes and not
    // what the file says.
    const list = () => service.post('/command', { command: 'permission list' });
    await list();
    expect(await modify('deop Ann', true)).toEqual(done);
    await list();
    expect(await modify('op Ann', true)).toEqual(done);
    await list();
    const whole = { playerId: '25', isBedrock: true };
    expect(await service.request('DELETE', '/players/Ann', whole)).toEqual(done);
    await list();
    // Output comes in order, so this line shows that the four lists before it are complete.
    await service.post('/command', { command: 'say the end' });
    await watch.until(/the end/);
    // An empty list gives an empty string, which has to stay in the result. Only lines without a
    // match are dropped.
    const operators = watch.lines.flatMap((line) => /Operators:(.*)/.exec(line)?.[1]?.trim() ?? []);
    expect(operators).toEqual(['25', '', '25', '']);
  });

  test('waits until a list is completely written', async () => {
    put(setup.serverDir, { 'ops.json': '[{"name":"Bo"', 'usercache.json': '[{"name":"Mara","uuid":"1"}]' });
    const modified = modify('op Mara');
    // An unreadable list is tried again every 100 ms for one second, so after 300 ms the command
    // is still waiting.
    await new Promise((resolve) => setTimeout(resolve, 300));
    put(setup.serverDir, { 'ops.json': '[{"name":"Bo"}]' });
    expect(await modified).toEqual(done);
    expect(file('ops.json')).toMatchObject([{ name: 'Bo' }, { name: 'Mara', uuid: '1' }]);
  });

  test('refuses impossible changes and changes nothing', async () => {
    // This list never becomes valid, unlike the one in the test before.
    const files = { 'ops.json': '[{"name":"Bo"}, cut off', 'usercache.json': '[{"name":"Bo","uuid":"1"}]' };
    put(setup.serverDir, files);
    for (const [command, status, error] of [
      ['', 400, 'command required'],
      ['op Mara\nstop', 400, 'invalid player name'],
      ['op @a', 400, 'invalid player name'],
      ['say hello', 500, 'Missing player name'],
      ['kick Bo', 500, 'Unsupported command: kick'],
      ['op Nobody', 500, 'Player "Nobody" was not found. Please check the username and try again.'],
      ['op Bo', 500, expect.stringMatching(/^ops\.json cannot be read: /)],
    ] as const) {
      expect(await modify(command)).toMatchObject({ status, body: { error } });
    }
    const remove = (name: string, playerId?: string) =>
      service.request('DELETE', `/players/${name}`, { playerId });
    // The name goes into the address as it stands, so `%0A` arrives as a line break. The id is
    // part of file names, which is why one with a path is refused.
    expect((await remove('Bo')).body).toEqual({ error: 'playerId required' });
    expect((await remove('Bo', '../1')).body).toEqual({ error: 'invalid playerId' });
    expect((await remove('Bo%0Astop', '1')).body).toEqual({ error: 'invalid player name' });
    // The damaged list is also left as it was, so its content can still be repaired by hand.
    expect(tree(setup.serverDir)).toEqual(files);
  });

  test('keeps a player in the lists whose files cannot be deleted', async () => {
    const rows = '[{"uuid":"1","name":"Bo"}]';
    const drive = join(setup.folder, 'drive');
    put(setup.serverDir, { 'usercache.json': rows, 'ops.json': rows });
    // The link leads to a folder that does not exist yet, like a world on a drive that is not
    // connected.
    symlinkSync(join(drive, 'world'), join(setup.serverDir, 'world'), 'junction');
    const remove = () => service.request('DELETE', '/players/Bo', { playerId: '1' });
    expect((await remove()).body.failure).toMatchObject({ code: 'folderMissing' }); // the drive is away
    // The folder named `1.json` stands where a file is expected, so deleting that file fails.
    put(drive, { 'world/playerdata/1.dat': '', 'world/stats/1.json/in-the-way': '' });
    expect((await remove()).body.failure).toMatchObject({ code: 'playerFileNotDeleted' });
    // The lists keep the player after both failures, so the same request can be repeated once the
    // cause is gone.
    expect([file('usercache.json'), file('ops.json')]).toEqual([JSON.parse(rows), JSON.parse(rows)]);
    rmSync(join(drive, 'world/stats'), { recursive: true });
    expect(await remove()).toEqual(done);
    expect([file('usercache.json'), file('ops.json'), tree(drive)]).toEqual([[], [], {}]);

    put(drive, { 'playerdata/1.dat': 'of two servers' });
    // The world now lies outside the server's folder, where another server may use it too.
    put(setup.serverDir, { 'usercache.json': rows, 'server.properties': 'level-name=../drive' });
    expect((await remove()).body.failure).toEqual({ code: 'playerFilesOutside', values: { folder: drive } });
    // The file there is kept and reported, but here the player does leave the cache, unlike after
    // the failures above.
    expect([file('usercache.json'), tree(drive)]).toEqual([[], { 'playerdata/1.dat': 'of two servers' }]);
  });

  test('deletes a player after they have left, so that the game does not save them again', async () => {
    const watch = await play();
    await service.post('/command', { command: 'join Mara' });
    await watch.until(/Mara joined the game/);
    const [, uuid = ''] = /UUID of player Mara is (\S+)/.exec(watch.lines.join('\n')) ?? [];
    const rows = JSON.stringify([
      { uuid, name: 'Mara' },
      { uuid: '2', name: 'Bo' },
    ]);
    // The game has already read its lists, so it does not know of these rows and later says that
    // Mara is no operator.
    put(setup.serverDir, { 'ops.json': rows, 'usercache.json': rows });
    expect(await service.request('DELETE', '/players/Mara', { playerId: uuid })).toEqual(done);
    // This is the answer to the last of the commands, so the lines compared next have arrived.
    await watch.until(/The player isn't banned/);
    // The pattern also fixes the order: the kick comes first, because the game saves a player's
    // data when they leave and would otherwise create the files again.
    expect(watch.lines.join('\n')).toMatch(
      /Kicked Mara: Player data has been deleted\.[\s\S]*is not whitelisted[\s\S]*is not an operator/,
    );
    expect(Object.keys(tree(setup.serverDir)).filter((path) => path.includes('playerdata/'))).toEqual([]);
    // Bo has to remain in both lists.
    expect([file('ops.json'), file('usercache.json')]).toEqual(Array(2).fill([{ uuid: '2', name: 'Bo' }]));
  });
});
