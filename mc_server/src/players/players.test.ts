import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { parsePlayerCommand } from '#shared/rules/player-commands';
import { installGame } from '../../../sandbox/game';
import { put, setStage, tree } from '../jars/testing/stage';
import { type ConsoleWatch, TestService } from '../testing/service';

const stage = setStage();
let service: TestService;

const file = (name: string) => JSON.parse(tree(stage.serverDir)[name] ?? 'null');
const modify = (command: string, isBedrock?: boolean) =>
  service.post('/players/modify', { command, isBedrock });
const done = { status: 200, body: { success: true } };

async function play(edition: 'java' | 'bedrock' = 'java'): Promise<ConsoleWatch> {
  await installGame(stage.serverDir, { edition, properties: { 'level-name': 'Über den Bergen' } });
  const watch = await service.watch();
  await service.post('/start', { ramMB: 300 });
  await watch.until(/Done \(|Server started\./);
  return watch;
}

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
    service = await TestService.start(stage.serverDir);
  });
  afterEach(async () => {
    await service.end();
  });

  test('Java players are put on the lists and taken off them', async () => {
    put(stage.serverDir, {
      'ops.json': '[{"name":"Bo","uuid":"1","extra":true}]',
      'allowlist.json': '[{"name":"Ann"}]',
    });
    const uuid = expect.stringMatching(/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/);
    for (const command of ['op Mara', 'whitelist add Mara', 'whitelist add Mara', 'ban Mara for a reason']) {
      expect(await modify(command)).toEqual(done);
    }
    expect(file('ops.json')).toEqual([
      { name: 'Bo', uuid: '1', extra: true },
      { uuid, name: 'Mara', level: 4, bypassesPlayerLimit: false },
    ]);
    expect((await service.get('/players/whitelist')).body.players).toEqual([
      { uuid, name: 'Mara' },
      { name: 'Ann' },
    ]);
    const ban = { uuid, name: 'Mara', source: 'Server', expires: 'forever', reason: '' };
    expect((await service.get('/players/banned')).body.players).toMatchObject([ban]);
    const [cached, ...others] = file('usercache.json');
    expect([cached, others]).toEqual([
      { uuid, name: 'Mara', expiresOn: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d \+0000$/) },
      [],
    ]);
    for (const command of ['deop Mara', 'pardon Mara', 'whitelist remove Mara', 'deop Nobody']) {
      expect(await modify(command)).toEqual(done);
    }
    expect([file('ops.json'), file('banned-players.json'), file('whitelist.json')]).toEqual([
      [{ name: 'Bo', uuid: '1', extra: true }],
      [],
      [],
    ]);
  });

  test('Bedrock players are known from having played, and a running game hears of them', async () => {
    put(stage.serverDir, { 'usercache.json': '[{"name":"bob smith","xuid":"25"},{"name":"Ann"}]' });
    const watch = await play('bedrock');
    expect(await modify('whitelist add "Bob Smith"', true)).toEqual(done);
    expect(await modify('op Ann', true)).toMatchObject({
      status: 500,
      body: { error: 'Player "Ann" must have joined the server at least once before they can be added.' },
    });
    expect(file('allowlist.json')).toEqual([{ name: 'Bob Smith', xuid: '25' }]);
    await watch.until(/whitelist/);
    expect(file('permissions.json')).toBeNull();
  });

  test('a list that is being written is read once it is whole', async () => {
    put(stage.serverDir, { 'ops.json': '[{"name":"Bo"', 'usercache.json': '[{"name":"Mara","uuid":"1"}]' });
    const modified = modify('op Mara');
    await new Promise((resolve) => setTimeout(resolve, 300));
    put(stage.serverDir, { 'ops.json': '[{"name":"Bo"}]' });
    expect(await modified).toEqual(done);
    expect(file('ops.json')).toMatchObject([{ name: 'Bo' }, { name: 'Mara', uuid: '1' }]);
  });

  test('what cannot be done is refused, and changes nothing', async () => {
    const files = { 'ops.json': '[{"name":"Bo"}, cut off', 'usercache.json': '[{"name":"Bo","uuid":"1"}]' };
    put(stage.serverDir, files);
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
    expect((await remove('Bo')).body).toEqual({ error: 'playerId required' });
    expect((await remove('Bo', '../1')).body).toEqual({ error: 'invalid playerId' });
    expect((await remove('Bo%0Astop', '1')).body).toEqual({ error: 'invalid player name' });
    expect(tree(stage.serverDir)).toEqual(files);
  });

  test('a player is deleted after they have left, so that the game does not save them again', async () => {
    const watch = await play();
    const rows = JSON.stringify([
      { uuid: '1', name: 'Mara' },
      { uuid: '2', name: 'Bo' },
    ]);
    const data = 'Über den Bergen/playerdata/1.dat';
    put(stage.serverDir, { 'ops.json': rows, 'usercache.json': rows, [data]: 'before' });
    await service.post('/command', { command: 'join Mara' });
    await watch.until(/Mara joined the game/);
    const removed = service.request('DELETE', '/players/Mara', { playerId: '1' });
    await watch.until(/kick Mara Player data has been deleted\./);
    put(stage.serverDir, { [data]: 'saved on leaving' });
    await service.post('/command', { command: 'leave Mara' });
    expect(await removed).toEqual(done);
    expect(watch.lines.join('\n')).toMatch(/whitelist[\s\S]*deop Mara[\s\S]*pardon Mara/);
    expect(Object.keys(tree(stage.serverDir))).not.toContain(data);
    expect([file('ops.json'), file('usercache.json')]).toEqual(Array(2).fill([{ uuid: '2', name: 'Bo' }]));
  });
});
