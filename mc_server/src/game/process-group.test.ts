/*
 * Checks how the processes of a launched program are listed, searched for Java and matched to a
 * folder, and how a noted process is recognized by its start time. Each test gets a new temporary
 * folder, which is where the launched script works or where the state file lies.
 */
import { copyFile, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { endGroup, startProgram } from '#node/processes';
import { findJava, hasRunSince, parseGroup, worksIn } from './process-group';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'process-group-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('the lists of Linux and macOS name the members of a group', () => {
  // The last line belongs to group 9001, so the whole number has to match and not just its
  // beginning.
  const linux = '      1       1 systemd\n    900     900 bash\n    901     900 java\n    902    9001 java\n';
  expect(parseGroup(linux, 900)).toEqual([
    { pid: 900, name: 'bash' },
    { pid: 901, name: 'java' },
  ]);
  const mac = '  501   500 /Library/Java/My VMs/jdk-21/bin/java\n';
  expect(parseGroup(mac, 500)).toEqual([{ pid: 501, name: '/Library/Java/My VMs/jdk-21/bin/java' }]);
});

test('the Java below a script is found, also when the script is gone', async () => {
  // A copy of `sleep` under the name `java` stands in for a real Java in the process list.
  await copyFile(await realpath('/bin/sleep'), join(folder, 'java'));
  // The `; true` keeps bash from replacing itself with its only command, so that Java gets a pid
  // of its own.
  const script = startProgram('bash', ['-c', './java 60; true'], { cwd: folder, stdio: 'ignore' });
  const pid = script.pid ?? 0;
  const java = await vi.waitUntil(() => findJava(pid));
  expect(java).not.toBe(pid);
  script.kill('SIGKILL');
  expect(await worksIn(pid, folder)).toBe(true);
  expect(await worksIn(pid, tmpdir())).toBe(false);
  await endGroup(script);
  expect(await worksIn(pid, folder)).toBe(false);
});

test('on Windows a process must be older than the note about it, and the note at home in its folder', async () => {
  const file = join(folder, 'state');
  await writeFile(file, '');
  const now = Date.now();
  const since = (notedAt: number, startedAt: string) => hasRunSince(5, notedAt, file, async () => startedAt);
  expect(await since(now, `${now - 60_000}\r\n`)).toBe(true);
  expect(await since(now, `${now + 1000}\r\n`)).toBe(false);
  expect(await since(now, '')).toBe(false);
  // The file is about 60 seconds younger than its note, beyond the tolerance of 5 seconds, so even
  // a process that started before the note does not count.
  expect(await since(now - 60_000, `${now - 90_000}\r\n`)).toBe(false);
});
