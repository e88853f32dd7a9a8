import { copyFile, mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { findJava, isNotedGame, isStillTheGame, parseGroup } from './game-process';
import { endGroup, startProgram } from './processes';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'game-process-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('the lists of Linux and macOS name the members of a group', () => {
  const linux = '      1       1 systemd\n    900     900 bash\n    901     900 java\n    902    9001 java\n';
  expect(parseGroup(linux, 900)).toEqual([
    { pid: 900, name: 'bash' },
    { pid: 901, name: 'java' },
  ]);
  const mac = '  501   500 /Library/Java/My VMs/jdk-21/bin/java\n';
  expect(parseGroup(mac, 500)).toEqual([{ pid: 501, name: '/Library/Java/My VMs/jdk-21/bin/java' }]);
});

test('the Java below a script is found, also when the script is gone', async () => {
  await copyFile(await realpath('/bin/sleep'), join(folder, 'java'));
  const script = startProgram('bash', ['-c', './java 60; true'], { cwd: folder, stdio: 'ignore' });
  const pid = script.pid ?? 0;
  const java = await vi.waitUntil(() => findJava(pid), 20_000);
  expect(java).not.toBe(pid);
  script.kill('SIGKILL');
  const isStillIn = (place: string) => isStillTheGame({ pid, folder: place, notedAt: Date.now() });
  expect(await isStillIn(folder)).toBe(true);
  expect(await isStillIn(tmpdir())).toBe(false);
  await endGroup(script);
  expect(await isStillIn(folder)).toBe(false);
});

test('on Windows it must be a game, and older than the note about it', () => {
  const notedAt = 1_700_000_000_000;
  expect(isNotedGame(`java ${notedAt - 60_000}\r\n`, notedAt)).toBe(true);
  expect(isNotedGame(`bedrock_server ${notedAt}\r\n`, notedAt)).toBe(true);
  expect(isNotedGame(`java ${notedAt + 1000}\r\n`, notedAt)).toBe(false);
  expect(isNotedGame(`notepad ${notedAt - 60_000}\r\n`, notedAt)).toBe(false);
  expect(isNotedGame('', notedAt)).toBe(false);
});
