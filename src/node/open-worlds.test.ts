/*
 * Checks `openWorldIn` against real file locks. Both tests build a server folder in the temporary
 * directory, let a separate `flock` process hold one lock file, and expect the world's path
 * relative to the server folder. The first also expects no world before the lock is taken and
 * after it is released; the second looks for the lock under a different user id.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { putFiles } from './folders/testing/files';
import { openWorldIn } from './open-worlds';

test.runIf(process.platform === 'linux').each([
  ['the only one', '', 'world', 'session.lock'],
  [
    'one that the settings name, below other folders',
    'level-name=maps/Caf\\u00e9',
    'maps/Café',
    'session.lock',
  ],
  ['the nether beside it', 'level-name=maps/a', 'maps/a_nether', 'session.lock'],
  ['one that a plugin has added', 'level-name=a', 'lobby', 'session.lock'],
  ['one of the Bedrock Edition', 'level-name=Bedrock level', 'worlds/Bedrock level', 'db/LOCK'],
])('finds the world that a game has open: %s', async (_which, settings, world, lock) => {
  const folder = mkdtempSync(join(tmpdir(), 'held-worlds-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The additional lock file is held by nobody, so a search that only looked for the file's
  // existence would fail the next expectation.
  putFiles(folder, { 'server.properties': settings, 'other/session.lock': '', [`${world}/${lock}`]: '' });
  expect(await openWorldIn(folder)).toBeUndefined();
  // With `--no-fork`, `flock` becomes the `sleep` process instead of starting it as a child.
  // Killing it therefore releases the lock at once.
  const game = spawn('flock', ['--no-fork', join(folder, world, lock), 'sleep', '60']);
  try {
    // `spawn` returns before the lock is taken, so the answer is polled.
    await expect.poll(() => openWorldIn(folder), { timeout: 10_000 }).toBe(world);
  } finally {
    // Listening starts before the kill, so the exit cannot be missed; the last expectation needs
    // the lock gone.
    const ended = once(game, 'exit');
    game.kill();
    await ended;
  }
  expect(await openWorldIn(folder)).toBeUndefined();
});

test.runIf(process.getuid?.() === 0)('finds the world that the game of another user has open', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'held-worlds-'));
  // `mkdtempSync` gives access to the owner only, which would keep the later user id out of the
  // folder.
  chmodSync(folder, 0o755);
  putFiles(folder, { 'world/session.lock': '' });
  const game = spawn('flock', ['--no-fork', join(folder, 'world/session.lock'), 'sleep', '60']);
  const ended = once(game, 'exit');
  onTestFinished(async () => {
    // Root's rights must return first: the other user may neither end root's process nor delete
    // its folder.
    process.seteuid?.(0);
    game.kill();
    await ended;
    rmSync(folder, { recursive: true });
  });
  process.seteuid?.(65_534);
  await expect.poll(() => openWorldIn(folder), { timeout: 10_000 }).toBe('world');
});
