/*
 * Launches sandbox games as real processes in a temporary folder, waits until their log contains
 * `Done`, stops them and checks how they ended. The exit code tells which way of ending worked,
 * and the log tells whether the game could save.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isAlive } from '#node/processes';
import { type GameOptions, installGame } from '../../../sandbox/game';
import { writeEulaFile } from './eula';
import { GameProcess } from './game-process';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'game-process-'));
});
afterEach(() => {
  // The language variables belong to the whole test process, so they are restored even after a
  // failed test.
  vi.unstubAllEnvs();
  return rm(folder, { recursive: true, force: true });
});

/**
 * The default is evaluated at each call, so it follows the folder of the current test.
 */
const log = (place = folder) => readFile(join(place, 'logs', 'latest.log'), 'utf8');

// 143 is 128 plus 15, the number of the termination signal; null means that the process was
// killed. Both saving times exceed the 700 ms limits below, so those games survive only because
// their output extends the wait.
test.each<readonly [string, GameOptions, unknown]>([
  ['saves for a long time is not killed while it prints progress', { saveMs: 1500 }, 0],
  ['ignores "stop" gets a signal', { ignores: 'stop' }, 143],
  ['saves for a long time after the signal is not killed', { ignores: 'stop', saveMs: 2000 }, 143],
  ['ignores everything is killed', { ignores: 'everything' }, null],
])('a game that %s', async (_name, behaviour, exitCode) => {
  await installGame(folder, behaviour);
  await writeEulaFile(folder);
  const game = await GameProcess.launch({ command: 'java', args: ['-jar', 'server.jar'] }, folder);
  game.run();
  // The log may not exist yet, which counts as empty.
  while (!(await log().catch(() => '')).includes('Done'))
    await new Promise((resolve) => setTimeout(resolve, 20));

  await game.stop({ quietMs: 700, longestMs: 10_000, graceMs: 700 });
  expect(await game.closed).toBe(exitCode);
  expect(isAlive(game.child.pid ?? 0)).toBe(false);
  expect((await log()).includes('All dimensions are saved')).toBe(exitCode !== null);
});

test.each([
  ['speaks ASCII', { LANG: 'C' }],
  ['has a language that is not installed', { LANG: 'xx_XX.UTF-8' }],
  ['lacks a part of its language', { LANG: 'xx_XX.UTF-8', LC_CTYPE: 'C.UTF-8' }],
])('a game runs in a folder with letters outside ASCII when the session %s', async (_name, session) => {
  // An undefined value removes the variable, so the language of the session that runs the tests
  // has no influence.
  const unset = { LC_ALL: undefined, LC_CTYPE: undefined, LANG: undefined };
  for (const [name, value] of Object.entries({ ...unset, ...session })) vi.stubEnv(name, value);
  const castle = join(folder, 'Schloß');
  await installGame(castle);
  await writeEulaFile(castle);
  const game = await GameProcess.launch({ command: 'java', args: ['-jar', 'server.jar'] }, castle);
  game.run();
  await vi.waitFor(async () => expect(await log(castle)).toContain('Done'), 10_000);
  await game.stop();
  expect(await game.closed).toBe(0);
});

test.runIf(process.platform === 'linux')(
  'a game that its script starts in a session of its own can save',
  async () => {
    await installGame(folder);
    await writeEulaFile(folder);
    // `setsid` takes Java out of the script's process group, and `--wait` keeps the script running
    // until Java ends and passes on its exit code.
    await writeFile(join(folder, 'run.sh'), 'setsid --wait java -jar server.jar');
    const game = await GameProcess.launch({ command: 'bash', args: ['run.sh'], script: { env: {} } }, folder);
    game.run();
    await vi.waitFor(async () => expect(await log()).toContain('Done'), 10_000);
    await game.stop();
    expect(await game.closed).toBe(0);
    expect(await log()).toContain('All dimensions are saved');
  },
);
