import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { askKeeper, keeperPipe, startKeeper } from './game-keeper';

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

async function keep() {
  const child = await startKeeper(pipe, [process.execPath, '-e', GAME], { cwd: folder });
  let output = '';
  child.stdout.on('data', (text) => {
    output += text;
  });
  return { child, ended: once(child, 'close').then(([code]) => [output, code]) };
}

test.each([
  ['saves and ends when the service has gone', '\nsay hi\n', 'say hi\nstop\n', 7],
  ['is never launched by a service that goes before', '', '', 1],
])('a game %s', async (_name, typed, heard, exitCode) => {
  const { child, ended } = await keep();
  child.stdin.end(typed);
  expect(await ended).toEqual([heard, exitCode]);
});

test('a game is found by its folder, prevents a second one there, and saves and ends on request', async () => {
  expect(await askKeeper(pipe)).toBeUndefined();
  const { child, ended } = await keep();
  child.stdin.write('\n');
  await expect(keep()).rejects.toThrow(`Another game runs in ${folder}`);
  expect(await askKeeper(pipe, 'stop')).toBe(child.pid);
  expect(await ended).toEqual(['stop\n', 7]);
  expect(await askKeeper(pipe)).toBeUndefined();
});
