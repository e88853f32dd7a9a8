/*
 * Tests the lock that lets one process run per data folder, using real processes, sockets and
 * mounts. The tests with a crash or a frozen instance start a bundled program, because its process
 * must be killed or stopped, and read its results as lines of JSON. The others call
 * `acquireInstanceLock` in the test process itself. Each test has its own folder below `home`, so
 * claims of one test cannot affect another.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, open, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { build } from 'esbuild';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { acquireInstanceLock } from './index';

/** A start of the application, reduced to the lock: prints the result, then the command lines of later starts. */
const PROGRAM = `
  import { acquireInstanceLock } from './index';
  const say = (what) => process.stdout.write(JSON.stringify(what) + '\\n');
  const lock = await acquireInstanceLock(process.argv[2], process.argv.slice(3), () => false);
  say(lock);
  if (lock.held) setTimeout(() => lock.onSecondStart((argv) => say({ heard: argv })), 200);
`;

let home: string;
let program: string;
/**
 * Programs that have not exited yet. Those that a test leaves behind, such as the holder of a
 * lock, are killed after it.
 */
const running = new Set<ChildProcess>();

beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'instance-test-'));
  program = join(home, 'program.mjs');
  await build({
    stdin: { contents: PROGRAM, resolveDir: import.meta.dirname, loader: 'ts' },
    bundle: true,
    platform: 'node',
    format: 'esm',
    outfile: program,
  });
});
afterEach(() => {
  // This signal also ends a process that is still stopped by SIGSTOP.
  for (const child of running) child.kill('SIGKILL');
});
afterAll(() => rm(home, { recursive: true, force: true }));

interface Start {
  readonly child: ChildProcess;
  /** The next line that the process prints. */
  next(): Promise<unknown>;
}

function start(folder: string, argument: string): Start {
  const child = spawn(process.execPath, [program, folder, argument], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  running.add(child);
  child.on('exit', () => running.delete(child));
  // One iterator serves all calls of `next`, so each call continues after the line that the
  // previous one returned.
  const lines = createInterface({ input: child.stdout })[Symbol.asyncIterator]();
  // Without a further line, because the process has ended, the result is null.
  return { child, next: async () => JSON.parse((await lines.next()).value ?? 'null') };
}

test("one of ten simultaneous starts runs and receives the others' command lines, also after a crash", async () => {
  const folder = join(home, 'race');
  // The second round uses the same folder, where the killed winner's claim still exists, so its
  // starts must replace a claim without a process.
  for (const round of ['first run', 'after a crash']) {
    const starts = Array.from({ length: 10 }, (_, index) => start(folder, `${round} ${index}`));
    const said = await Promise.all(starts.map((each) => each.next()));
    expect(said.filter((what) => (what as { held: boolean }).held)).toHaveLength(1);
    expect(said).toContainEqual({ held: false, ending: false });

    const winner = said.findIndex((what) => (what as { held: boolean }).held);
    const heard: unknown[] = [];
    // Each of the nine losers has passed on one command line, and `next` waits for those that have
    // not been printed yet.
    for (let left = 9; left > 0; left--) heard.push(await starts[winner]?.next());
    const others = starts.map((_, index) => ({ heard: [`${round} ${index}`] }));
    expect(heard).toHaveLength(9);
    // The command lines arrive in any order, so the comparison ignores it.
    expect(others.filter((_, index) => index !== winner)).toEqual(expect.arrayContaining(heard));
    // Leaves the process no chance to release the lock, so its claim and socket stay behind for
    // the next round.
    starts[winner]?.child.kill('SIGKILL');
  }
  // The mask removes the file type from the mode. What remains must give access to the owner
  // alone.
  expect((await stat(join(folder, 'instance'))).mode & 0o777).toBe(0o700);
  // The claim and the socket of the last winner. Older files were deleted.
  expect(await readdir(join(folder, 'instance'))).toHaveLength(2);
});

test('a frozen instance keeps the lock, and receives a later start when it continues', async () => {
  const folder = join(home, 'frozen');
  const first = start(folder, 'first');
  expect(await first.next()).toEqual({ held: true });
  // A stopped process still exists, and the system still accepts connections to its socket. The
  // second start therefore gets no answer, but must not take the lock.
  first.child.kill('SIGSTOP');
  expect(await start(folder, 'second').next()).toEqual({ held: false, ending: false });
  first.child.kill('SIGCONT');
  // The second start had sent its command line before it gave up, and the text waited in the
  // socket until the first process could read it.
  expect(await first.next()).toEqual({ heard: ['second'] });
});

// The second name has 125 characters, more than the 103 bytes allowed for a socket path, so the
// socket is created outside the folder.
test.each([
  ['in the folder', 'plain'],
  ['elsewhere, for a folder with a long path', `long-${'x'.repeat(120)}`],
])('a quitting instance keeps the lock until it releases it: %s', async (_, name) => {
  const folder = join(home, name);
  // Read through the callback at each later start, so changing it below changes the next answer.
  let ending = false;
  const first = await acquireInstanceLock(folder, [], () => ending);
  if (!first.held) throw new Error('The first start did not get the lock');
  const heard: (readonly string[])[] = [];
  first.onSecondStart((argv) => heard.push(argv));

  expect(await acquireInstanceLock(folder, ['a b', 'vezorivarive://x'], () => false)).toEqual({
    held: false,
    ending: false,
  });
  ending = true;
  expect(await acquireInstanceLock(folder, ['late'], () => false)).toEqual({ held: false, ending: true });
  // The command line `late` is missing, because an instance that is ending does not take over
  // later starts.
  expect(heard).toEqual([['a b', 'vezorivarive://x']]);

  await first.release();
  const next = await acquireInstanceLock(folder, [], () => false);
  expect(next.held).toBe(true);
  if (next.held) await next.release();
  // The newest claim remains after the release, as numbers are never reused. Older claims and the
  // sockets are gone.
  expect(await readdir(join(folder, 'instance'))).toHaveLength(1);
});

test('a start names a data folder that is not writable', async () => {
  // A file in place of the folder makes it impossible to create anything below it, whatever the
  // user's permissions.
  const file = join(home, 'a file');
  await writeFile(file, '');
  await expect(acquireInstanceLock(file, [], () => false)).rejects.toMatchObject({
    failure: { code: 'dataFolderNotWritable', values: { folder: file } },
  });
});

test.runIf(canMount)('a start names a data folder on a read-only drive', async () => {
  const drive = join(home, 'read-only');
  // `using` cleans up the disk when the test ends, even if an expectation fails.
  using _mounted = smallDisk(drive, '1m');
  execFileSync('mount', ['-o', 'remount,ro', drive]);
  const folder = join(drive, 'data');
  await expect(acquireInstanceLock(folder, [], () => false)).rejects.toMatchObject({
    failure: { code: 'dataFolderNotWritable', values: { folder } },
  });
});

test.runIf(canMount && existsSync('/dev/fuse'))(
  'a start names a drive that does not answer',
  async () => {
    const drive = join(home, 'silent');
    await mkdir(drive);
    // No process reads the requests that the system writes to this file.
    const requests = await open('/dev/fuse', 'r+');
    // `fd=3` refers to the fourth entry of `stdio` below, through which the mount program inherits
    // the open file. The root mode is octal and stands for a folder.
    const options = 'fd=3,rootmode=40000,user_id=0,group_id=0';
    execFileSync('mount', ['-i', '-t', 'fuse', '-o', options, 'none', drive], {
      stdio: ['ignore', 'pipe', 'pipe', requests.fd],
    });
    try {
      await expect(acquireInstanceLock(join(drive, 'data'), [], () => false)).rejects.toMatchObject({
        failure: { code: 'folderSilent' },
      });
    } finally {
      // Detaches the drive even while calls to it are still waiting, which would make a normal
      // unmount fail as busy.
      execFileSync('umount', ['--lazy', drive]);
      // Closing the file ends the connection to the drive, so that calls still waiting for an
      // answer fail instead of hanging.
      await requests.close();
    }
  },
  30_000,
);
