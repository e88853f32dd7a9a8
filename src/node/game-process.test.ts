/*
 * Checks the search for a folder's game, and its end, against real processes. A copy of `sleep`
 * named `java` plays the game below a bash script, and a note with the script's process id ties
 * both to a temporary folder of the test. The game has to be found before the script is killed,
 * because the later steps rely on a game that has lost its script.
 */
import { existsSync } from 'node:fs';
import { copyFile, cp, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { endGameIn, findJavaProcess, GAME_NOTE, gameRunningIn, parseGroup } from './game-process';
import { startProgram } from './processes';
import { mockMachine } from './testing/machine';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'game-process-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('parses the members of a process group on macOS', () => {
  // The second path contains a space, and group 5001 begins with the digits of 500, so only a
  // comparison of whole numbers leaves it out.
  const listing =
    '  500   500 /bin/bash\n  501   500 /Library/Java/My VMs/jdk-21/bin/java\n  502  5001 java\n';
  expect(parseGroup(listing, 500)).toEqual([
    { pid: 500, group: 500, name: '/bin/bash' },
    { pid: 501, group: 500, name: '/Library/Java/My VMs/jdk-21/bin/java' },
  ]);
});

/** macOS reads the processes and their folders from other programs. */
const platforms = [process.platform, ...(existsSync('/usr/bin/lsof') ? (['darwin'] as const) : [])];

test.each(platforms)(
  'finds the game of a folder, even after its start script has ended, on %s',
  async (platform) => {
    mockMachine({ platform });
    expect(await gameRunningIn(folder)).toBeUndefined();
    await copyFile(await realpath('/bin/sleep'), join(folder, 'java'));
    // With `; true` after it, `java` is not the last command, so bash stays as its parent instead
    // of becoming it.
    const script = startProgram('bash', ['-c', './java 60; true'], { cwd: folder, stdio: 'ignore' });
    const pid = script.pid ?? 0;
    await writeFile(join(folder, GAME_NOTE), JSON.stringify({ status: 'online', pid, ts: Date.now() }));
    const java = await vi.waitUntil(() => findJavaProcess(pid), 20_000);
    expect(java).not.toBe(pid);
    script.kill('SIGKILL');
    expect(await gameRunningIn(folder)).toEqual({ pid, folder });

    // The copied note names the same process, which works in the first folder, so it must not
    // count here.
    const copy = `${folder}-copy`;
    await cp(folder, copy, { recursive: true });
    expect(await gameRunningIn(copy)).toBeUndefined();
    await rm(copy, { recursive: true });

    await endGameIn(folder);
    expect(await gameRunningIn(folder)).toBeUndefined();
  },
);
