/*
 * Checks the starting, running and ending of programs against real processes instead of mocks.
 * Almost every program is Node itself with inline code, so the tests control how it handles
 * signals, prints and exits. The tests of whole process trees collect the ids of a parent, child
 * and grandchild and afterwards ask `isAlive` about each. A temporary folder is shared by the
 * tests that need files and is removed at the end.
 */
import { once } from 'node:events';
import { copyFile, mkdir, mkdtemp, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { javaProgram } from './java-program';
import { endGroup, isAlive, runProgram, startProgram } from './processes';

let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'vezorivarive-processes-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

/** A program with a child and a grandchild. Each runs `code`, and all print their process ids. */
const family = (code: string) => `
  const { spawn } = require('node:child_process');
  ${code}
  const level = Number(process.argv[1]);
  if (level < 2) spawn(process.execPath, ['-e', process.env.SOURCE, String(level + 1)], { stdio: 'inherit' });
  console.log(process.pid);
  setInterval(() => {}, 1000);
`;

/**
 * Resolves once all three processes have printed their ids. Each runs `code` before it prints, so
 * a signal handler from `code` is already in place when its id arrives here. The parent prints
 * without waiting for its child to start up, so its id is expected first.
 */
async function startFamily(code: string) {
  const source = family(code);
  // `env` replaces the whole environment, hence the copy. `SOURCE` hands the same code down to the
  // child and grandchild, which start themselves from it.
  const parent = startProgram(process.execPath, ['-e', source, '0'], {
    env: { ...process.env, SOURCE: source },
  });
  const pids: number[] = [];
  while (pids.length < 3) {
    const [text] = await once(parent.stdout, 'data');
    // One chunk can carry several ids, because all three processes write to the same inherited
    // output.
    pids.push(...String(text).trim().split('\n').map(Number));
  }
  return { parent, pids };
}

describe('endGroup', () => {
  it('lets processes end by themselves in time', async () => {
    const { parent, pids } = await startFamily(
      "process.on('SIGTERM', () => setTimeout(() => process.exit(3), 100));",
    );
    await endGroup(parent);
    expect(pids.map(isAlive)).toEqual([false, false, false]);
    // Exit code 3 shows that the handler finished its 100 ms within the default grace of 5 s;
    // force would have left a null code. Windows is asked through `taskkill` instead of a signal.
    if (process.platform !== 'win32') expect(parent.exitCode).toBe(3);
  });

  it('ends processes by force when they ignore the request', async () => {
    const { parent, pids } = await startFamily("process.on('SIGTERM', () => {});");
    // With a bare id there is no child object whose `exit` could be awaited. Should the id be
    // missing, 0 makes `endGroup` throw, while undefined would return quietly.
    await endGroup(parent.pid ?? 0, { graceMs: 200 });
    expect(pids.map(isAlive)).toEqual([false, false, false]);
  });

  // Only the parent, at level 0, keeps the default reaction to SIGTERM. On Windows `endGroup`
  // returns early for a child that has exited, so this case cannot occur there.
  it.skipIf(process.platform === 'win32')('ends children that outlived their parent', async () => {
    const { parent, pids } = await startFamily(
      "if (process.argv[1] !== '0') process.on('SIGTERM', () => {});",
    );
    // A positive id signals the parent alone. Its id remains valid as the group's id while the
    // other two run, which is how `endGroup` still reaches them.
    process.kill(pids[0] ?? 0, 'SIGTERM');
    await once(parent, 'exit');
    expect(pids.map(isAlive)).toEqual([false, true, true]);
    await endGroup(parent, { graceMs: 100 });
    expect(pids.map(isAlive)).toEqual([false, false, false]);
  });

  it('does nothing for a program that never started or has ended', async () => {
    const missing = startProgram(join(folder, 'missing'), []);
    // `once` rejects when `error` arrives before the awaited event, and so also provides the
    // listener that a failed start requires. Such a child has no process id.
    await expect(once(missing, 'exit')).rejects.toThrow('ENOENT');
    await endGroup(missing);
    const ended = startProgram(process.execPath, ['-e', '']);
    await once(ended, 'exit');
    await endGroup(ended);
  });

  // These are refused before anything is signalled. Process 1, for example, would become target -1
  // in `sendSignal`, which addresses all processes.
  it.each([0, 1, -1, process.pid, Number.NaN, 1.5])('never signals process %s', async (pid) => {
    await expect(endGroup(pid)).rejects.toThrow('must not be ended');
  });
});

describe('runProgram', () => {
  const node = (code: string, options?: Parameters<typeof runProgram>[2], ...args: string[]) =>
    runProgram(process.execPath, ['-e', code, ...args], options);

  it('returns output and exit code, and passes arguments unchanged', async () => {
    // A shell would alter several parts of this: the substitution, the quotes, `&&` and the
    // Windows variable.
    const argument = '$(touch x) "a" && %PATH% é';
    const run = node('console.log(process.argv[1]); console.error("bad"); process.exit(4)', {}, argument);
    expect(await run).toEqual({ code: 4, stdout: `${argument}\n`, stderr: 'bad\n' });
  });

  // The output has 300003 characters. `keepEnd` drops leading chunks while the rest still holds 5
  // characters, and the final slice cuts it to exactly 5.
  it('keeps the end of a long output', async () => {
    const { stdout } = await node('process.stdout.write("x".repeat(300000) + "end")', { maxOutput: 5 });
    expect(stdout).toBe('xxend');
  });

  // The background process inherits the output and holds it open for 20 s, so `close` comes late.
  // `runProgram` waits only 500 ms for it after the exit.
  it('does not wait for background processes of the program', async () => {
    const { stdout } = await node(`
      const { spawn } = require('node:child_process');
      const child = spawn(process.execPath, ['-e', 'setTimeout(() => {}, 20000)'], { stdio: 'inherit', detached: true });
      child.unref();
      console.log(child.pid);`);
    expect(isAlive(Number(stdout))).toBe(true);
    // Being detached, the process leads its own group and would otherwise linger after the test.
    await endGroup(Number(stdout));
  });

  it.each(['time-out', 'cancellation'])('ends the program and its children at a %s', async (cause) => {
    const file = join(folder, cause);
    // The ids go through a file because `runProgram` rejects here and returns no output. Reading
    // fails until the first process has written.
    const started = async () => (await readFile(file, 'utf8')).trim().split(' ').map(Number);
    const source = family(`require('node:fs').appendFileSync(${JSON.stringify(file)}, process.pid + ' ');`);
    const controller = new AbortController();
    const run = runProgram(process.execPath, ['-e', source, '0'], {
      env: { ...process.env, SOURCE: source },
      signal: controller.signal,
      timeoutMs: cause === 'time-out' ? 1500 : undefined,
    });
    if (cause === 'cancellation') {
      // Cancels only when the whole family runs, so that there are children to end. `finally` also
      // aborts if they never appear, since `run` has no time limit in this case.
      vi.waitFor(async () => expect(await started()).toHaveLength(3), 10_000).finally(() =>
        controller.abort(),
      );
    }
    await expect(run).rejects.toMatchObject({ name: cause === 'time-out' ? 'TimeoutError' : 'AbortError' });
    // No polling is needed: `runProgram` rejects only after `endGroup` has finished.
    expect((await started()).filter(isAlive)).toEqual([]);
  });

  it.each([
    ['is missing', 'missing', /ENOENT/],
    ['the system refuses to start', 'blocked.exe', /ELOOP|EFTYPE|UNKNOWN/],
  ])('fails for a program that %s', async (_case, name, code) => {
    const program = join(folder, name);
    // Windows gets a text file posing as a program. Elsewhere a link that points to itself cannot
    // be resolved, which gives ELOOP. Both cases create it, so the second finds it existing and
    // ignores that error.
    if (process.platform === 'win32') await writeFile(join(folder, 'blocked.exe'), 'no program');
    else await symlink('blocked.exe', join(folder, 'blocked.exe')).catch(() => {});
    // Code and message must both match, also where `startProgram` turns a thrown error into an
    // event.
    const reported = { code: expect.stringMatching(code), message: expect.stringMatching(code) };
    await expect(once(startProgram(program, []), 'close')).rejects.toMatchObject(reported);
    await expect(runProgram(program, [])).rejects.toMatchObject(reported);
  });
});

it.runIf(process.platform === 'win32')(
  'a Java in a folder with special letters is started by its short path',
  async () => {
    const java = join(folder, 'Jürgen Őri', 'java.exe');
    await mkdir(join(folder, 'Jürgen Őri'));
    await copyFile(process.execPath, java);
    // The pattern admits printable ASCII only, so neither special letter may remain in the path.
    expect(javaProgram(java)).toMatch(/^[ -~]+java\.exe$/i);
    // The copied file is Node under another name, so `-p` prints the result of the expression.
    expect((await runProgram(java, ['-p', '6 * 7'])).stdout).toBe('42\n');
  },
);
