import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { askKeeper, keeperArguments, keeperPipe } from './game-keeper';
import { startProgram } from './processes';

let folder: string;
let pipe: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'game-keeper-'));
  pipe = process.platform === 'win32' ? await keeperPipe(folder) : join(folder, 'pipe');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** A game that repeats what it is told, and ends a moment after "stop". */
const GAME = `let heard = '';
process.stdin.on('data', (typed) => {
  heard += typed;
  if (heard.endsWith('stop\\n')) setTimeout(() => process.stdout.write(heard, () => process.exit(7)), 300);
});`;

function keep() {
  const args = keeperArguments(pipe, process.execPath, ['-e', GAME]);
  const child = startProgram(process.execPath, args, { cwd: folder });
  const keeper = { process: child, output: '', errors: '', closed: once(child, 'close') };
  child.stdout.on('data', (text) => {
    keeper.output += text;
  });
  child.stderr.on('data', (text) => {
    keeper.errors += text;
  });
  return keeper;
}

test.each([
  ['saves and ends when the service has gone', '\nsay hi\n', 'say hi\nstop\n', 7],
  ['is never launched by a service that goes before', '', '', 1],
])('a game %s', async (_name, typed, heard, exitCode) => {
  const keeper = keep();
  keeper.process.stdin.end(typed);
  const [code] = await keeper.closed;
  expect([keeper.output, code]).toEqual([heard, exitCode]);
});

test('a game is found by its folder, keeps others out of it, and saves and ends when it is asked to', async () => {
  expect(await askKeeper(pipe)).toBeUndefined();
  const keeper = keep();
  keeper.process.stdin.write('\n');
  await vi.waitFor(async () => expect(await askKeeper(pipe)).toBe(keeper.process.pid), 20_000);

  const second = keep();
  second.process.stdin.write('\n');
  expect((await second.closed)[0]).toBe(1);
  expect(second.errors).toContain('EADDRINUSE');

  expect(await askKeeper(pipe, 'stop')).toBe(keeper.process.pid);
  expect((await keeper.closed)[0]).toBe(7);
  expect(keeper.output).toBe('stop\n');
  expect(await askKeeper(pipe)).toBeUndefined();
});
