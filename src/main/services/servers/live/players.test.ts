/*
 * Checks how players become known: from the game's answer to "list", from the join lines on the
 * console, and through the entries added to `usercache.json`. The first two tests pass lines
 * straight to the code. The other two write real files in temporary folders, because missing,
 * incomplete and blocked files are what they are about.
 */
import { execFileSync } from 'node:child_process';
import { lstat, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { ListAnswer } from './list-command';
import {
  clearServerSessionStartTime,
  getOnlinePlayersForServer,
  setServerSessionStartTime,
  trackPlayers,
} from './online-players';
import { addToUsercache } from './usercache';

const found = (players: string[], count: number, max: number) => ({ success: true, players, count, max });

it.each<[string, string[], object | undefined]>([
  ['on one line', ['There are 2 of a max of 20 players online: Bo, .Al'], found(['Bo', '.Al'], 2, 20)],
  ['no players', ['There are 0 of a max of 20 players online:'], found([], 0, 20)],
  ['on the next line', ['There are 1/10 players online:', '<Al> hi!', 'Bo'], found(['Bo'], 1, 10)],
  ['chat', ['<Bo> There are 0 of a max of 20 players online:', 'Bo'], undefined],
  [
    'a refusal',
    ['There are 1/10 players online:', 'Unknown command: list.'],
    { success: false, error: 'Invalid command response' },
  ],
])('reads the answer to "list": %s', (_case, lines, expected) => {
  const list = new ListAnswer();
  // One `ListAnswer` gets the lines in order, as an answer can span two of them. `map` passes on
  // every line before `find` picks the first result, so a case without any result gives undefined,
  // as for chat.
  expect(lines.map((line) => list.take(`[12:34:56 INFO]: ${line}`)).find(Boolean)).toEqual(expected);
});

it('ignores lines from before the session', () => {
  vi.useFakeTimers({ now: new Date(2024, 0, 5, 10, 0, 0, 500) });
  // Without this, the fake clock would carry over into the later tests of this file.
  onTestFinished(() => void vi.useRealTimers());
  setServerSessionStartTime('session', Date.now());
  trackPlayers('session', '[09:59:59] [Server thread/INFO]: Early joined the game');
  trackPlayers('session', '[10:00:00] [Server thread/INFO]: Mara joined the game');
  clearServerSessionStartTime('session');
  // Once the start time is cleared, a line stamped 09:00:00 counts too, although the session began
  // at 10:00:00.
  trackPlayers('session', '[09:00:00] [Server thread/INFO]: Bo joined the game');
  trackPlayers('session', '[10:00:01] [Server thread/INFO]: Team chat: Mara left the game');
  expect(getOnlinePlayersForServer('session')).toEqual(['Bo']);
});

it('adds Bedrock players to the usercache of a Java server with Geyser', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'usercache-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const path = join(folder, 'usercache.json');
  const uuid = '00000000-0000-0000-0009-01f3a2b4c5d6';
  const add = () => addToUsercache(folder, false, uuid, '.Al');
  const steve = { name: 'Steve', uuid: '1', expiresOn: '2024-01-05 12:34:56 +0000' };
  const madeUp = { name: '.Al', uuid: '3cfee21c-6869-57b9-a8dc-836984516da0' };
  await writeFile(path, JSON.stringify([steve]));
  // The folder has no plugins yet, so the call must leave the file as it is.
  await add();
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual([steve]);

  await mkdir(join(folder, 'plugins'));
  // Both jars are needed: with one alone, the server would still count as having no Geyser.
  for (const jar of ['Geyser', 'Floodgate'])
    await writeFile(join(folder, 'plugins', `${jar}-Spigot.jar`), '');
  await writeFile(path, JSON.stringify([steve, madeUp]));
  await add();
  // The first call drops `madeUp`, which has the same name but another id. The second replaces the
  // entry of the first, so that one `.Al` remains after `steve`.
  await add();
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual([
    steve,
    {
      name: '.Al',
      uuid,
      expiresOn: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} \+0000$/),
    },
  ]);
  await writeFile(path, '[{"name":"Ste');
  // The call must fail before it writes. Treating the incomplete text as an empty list would lose
  // the other players.
  await expect(add()).rejects.toThrow('is not a list');
  expect(await readFile(path, 'utf8')).toBe('[{"name":"Ste');
});

it.runIf(process.platform !== 'win32')(
  'waits only briefly for a usercache on a drive that is away, and goes on with the others',
  async () => {
    const folders = await Promise.all(
      ['away', 'here'].map((name) => mkdtemp(join(tmpdir(), `usercache-${name}-`))),
    );
    onTestFinished(async () => {
      for (const folder of folders) await rm(folder, { recursive: true });
    });
    const [away = '', here = ''] = folders;
    execFileSync('mkfifo', [join(away, 'usercache.json')]); // opening a pipe blocks until another process writes to it
    // Not awaited yet, so that the next call queues behind the blocked one. The expectation is
    // attached at once, so the rejection is never unhandled.
    const first = expect(addToUsercache(away, true, '1', 'Ann')).rejects.toMatchObject({
      name: 'TimeoutError',
    });
    await addToUsercache(here, true, '2', 'Bo');
    await first;
    expect(JSON.parse(await readFile(join(here, 'usercache.json'), 'utf8'))).toEqual([
      { xuid: '2', name: 'Bo' },
    ]);
    // The drive responds again, so that the blocked read can end.
    await writeFile(join(away, 'usercache.json'), '[]');
    // The read gets `[]` from the pipe, and the late write then puts a regular file in its place.
    // Waiting for that keeps the cleanup from removing the folder during the write.
    await vi.waitFor(async () => expect((await lstat(join(away, 'usercache.json'))).isFile()).toBe(true));
  },
);
