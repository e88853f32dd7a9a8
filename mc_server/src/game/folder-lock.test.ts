/*
 * Checks that a claim left under the process id of an unrelated, running program does not block
 * `lockFolder`, and that unlocking leaves the folder empty.
 */
import { mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startProgram } from '#node/processes';
import { lockFolder } from './folder-lock';

test('does not wait for a claim whose process id another program has now', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'folder-lock-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const other = startProgram(process.execPath, ['-e', 'setInterval(() => {}, 1000)']);
  onTestFinished(() => void other.kill());
  // The claim is new and its process is alive, so neither its age nor a dead process makes it
  // void.
  await writeFile(join(folder, `.mc_server.${other.pid}.claim`), '1');
  const release = await lockFolder(folder);
  expect(await readdir(folder)).toEqual([`.mc_server.${process.pid}.claim`]);
  await release();
  expect(await readdir(folder)).toEqual([]);
});
