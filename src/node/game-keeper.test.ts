/*
 * Runs real keeper processes in a temporary folder and checks when the game starts, what it hears
 * and how it ends. A line break on the keeper's input launches the game; closing the input or
 * asking over the pipe makes it hear "stop". The collected output and the exit code then show what
 * happened.
 */
import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { askKeeper, keeperPipe, startKeeper } from './game-keeper';
import { installWindowsTools } from './testing/windows-tools';

let folder: string;
let pipe: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'game-keeper-'));
  pipe = process.platform === 'win32' ? await keeperPipe(folder) : join(folder, 'pipe');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** A game that repeats its input and ends a moment after "stop". */
const GAME = `let heard = '';
process.stdin.on('data', (typed) => {
  heard += typed;
  if (heard.endsWith('stop\\n')) setTimeout(() => process.stdout.write(heard, () => process.exit(7)), 300);
});`;

async function keep(command: [string, ...string[]] = [process.execPath, '-e', GAME], hasWindow = false) {
  const child = await startKeeper(pipe, command, { cwd: folder, hasWindow });
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  // Waits for "close" instead of "exit", because output may still arrive after the process has
  // exited. The promise is wrapped in an object, as awaiting `keep` would otherwise wait for the
  // end too.
  return { child, ended: once(child, 'close').then(([code]) => [output, code]) };
}

test('a game with a window of its own also saves and ends when the service has gone', async () => {
  const { child, ended } = await keep(undefined, true);
  // The first line break launches the game and is not passed on. The game hears "say hi", then the
  // "stop" that follows when the input closes.
  child.stdin.end('\nsay hi\n');
  expect(await ended).toEqual(['say hi\nstop\n', 7]);
});

/**
 * cmd runs loop, which starts java again whenever it ends. java finally prints the name of its
 * parent, so "loop" in the output shows that the script was still there after saving, and a second
 * "Runs" would reveal another game.
 */
const SCRIPTS = {
  cmd: './loop; true',
  loop: 'while true; do ./java; done',
  java: 'sleep 0.5; echo Runs; read -r typed; echo "Saves after $typed"; sleep 0.5; ps -o comm= -p $PPID',
};
/** Ends a process with all of its children. */
const TASKKILL = `end() {
  kill -STOP $1
  for child in $(ps -A -o ppid=,pid= | sed -n "s/^ *$1  *//p"); do end $child; done
  kill -9 $1
}
end $2`;

test.runIf(process.platform === 'linux')(
  'a script stays while its game saves, so that both can be found, and starts no other game',
  async () => {
    installWindowsTools({
      'System32/wbem/WMIC.exe': 'ps -A -o comm=,ppid=,pid=',
      'System32/taskkill.exe': TASKKILL,
    });
    for (const [name, text] of Object.entries(SCRIPTS)) {
      await writeFile(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
    }
    vi.stubEnv('PATH', [folder, process.env.PATH].join(delimiter));
    const { child, ended } = await keep(['cmd']);
    child.stdin.write('\n');
    // Waits for "Runs", so that the input closes only after the game has started.
    await once(child.stdout, 'data');
    child.stdin.end();
    expect(await ended).toEqual(['Runs\nSaves after stop\nloop\n', 1]);
  },
);

// The second row closes the input without a line break: nothing is launched, the output stays
// empty and the exit code is 1.
test.each([
  ['saves and ends when the service has gone', '\nsay hi\n', 'say hi\nstop\n', 7],
  ['is never launched by a service that goes before', '', '', 1],
])('a game %s', async (_name, typed, heard, exitCode) => {
  const { child, ended } = await keep();
  child.stdin.end(typed);
  expect(await ended).toEqual([heard, exitCode]);
});

test('a game is found by its folder, prevents a second one there, and saves and ends on request', async () => {
  // The pipe answers with the keeper's process number only while it runs, hence undefined here and
  // after the end.
  expect(await askKeeper(pipe)).toBeUndefined();
  const { child, ended } = await keep();
  child.stdin.write('\n');
  await expect(keep()).rejects.toThrow(`Another game runs in ${folder}`);
  expect(await askKeeper(pipe, 'stop')).toBe(child.pid);
  expect(await ended).toEqual(['stop\n', 7]);
  expect(await askKeeper(pipe)).toBeUndefined();
});
