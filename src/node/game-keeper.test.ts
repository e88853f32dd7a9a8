import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { keeperArguments } from './game-keeper';
import { startProgram } from './processes';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'game-keeper-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** A game that repeats what it is told, and ends after "stop". */
const GAME = `let heard = '';
process.stdin.on('data', (typed) => {
  heard += typed;
  if (heard.endsWith('stop\\n')) process.stdout.write(heard, () => process.exit(7));
});`;

test.each([
  ['saves and ends when the service has gone', '\nsay hi\n', 'say hi\nstop\n', 7],
  ['is never launched by a service that goes before', '', '', 1],
])('a game %s', async (_name, typed, heard, exitCode) => {
  const keeper = startProgram(process.execPath, keeperArguments(process.execPath, ['-e', GAME]), {
    cwd: folder,
  });
  let output = '';
  keeper.stdout.on('data', (text) => {
    output += text;
  });
  keeper.stdin.end(typed);
  const [code] = await once(keeper, 'close');
  expect([output, code]).toEqual([heard, exitCode]);
});
