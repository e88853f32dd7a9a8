/*
 * Tests the console log and the clean-up of old logs on real files in a temporary folder. The
 * logger replaces the `write` methods of the process streams and acts on crash and exit, so those
 * tests bundle a small program, run it as a child process and read the files after it has ended.
 * The tests of reports and clean-up prepare files and call the code directly.
 */
import { spawn } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { build } from 'esbuild';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { removeOldLogs, shortenTunnelLog } from './cleanup';
import { AppConsoleLogger } from './console-logger';

const MB = 1024 * 1024;
/**
 * Equals the logger's own limit for one file, which is not exported; the two must change together.
 */
const LIMIT = 5 * MB;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'app-log-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const write = (name: string, content: string | Buffer) => writeFileSync(join(folder, name), content);
const live = () => readFileSync(join(folder, 'app-console.log'), 'utf8');
/** The old file is missing when all lines were written together at the end. */
const sizeOf = (name: string) => statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0;

/** Starts a process that logs its output while it runs this code. */
async function startHost(code: string) {
  // `initialize` runs for every program, but `openFile` is left to the given code, because without
  // it nothing may reach the disk.
  const contents = `
    import { rmdirSync } from 'node:fs';
    import { setTimeout as sleep } from 'node:timers/promises';
    import { AppConsoleLogger } from './console-logger';
    const log = new AppConsoleLogger(process.argv[2], (logged) => logged.replaceAll('hunter2', '***'));
    log.initialize();
    ${code}`;
  const program = join(folder, 'host.mjs');
  // The program is stored in the temporary folder, so its relative import must be resolved from
  // here.
  const stdin = { contents, resolveDir: import.meta.dirname };
  await build({ stdin, bundle: true, platform: 'node', format: 'esm', outfile: program, logLevel: 'error' });
  return spawn(process.execPath, [program, folder]);
}

async function runHost(code: string) {
  const host = await startHost(code);
  // Both streams are read at once, so that a full pipe cannot block the host. They end with the
  // process, so the lines written at exit are in the file by then.
  const [out, err] = await Promise.all([text(host.stdout), text(host.stderr)]);
  return { out, err };
}

describe('the console log', () => {
  it('keeps the output in order and without secrets, up to the last line before a crash', async () => {
    // The repeated `initialize` must change nothing, or lines would be recorded twice. The first
    // two lines are printed before `openFile` and wait in memory; the error is written by the exit
    // handler.
    const { out, err } = await runHost(`
      log.initialize();
      console.log('one hunter2');
      process.stderr.write(Buffer.from('zwei ü\\n'));
      log.openFile();
      await log.getConsoleOutput();
      console.log('three');
      setTimeout(() => { throw new Error('four'); });`);
    expect(live()).toMatch(/^one \*\*\*\nzwei ü\nthree\nUncaught Error: four\n {4}at /);
    // Only the file is redacted; the terminal gets the original text.
    expect(out).toBe('one hunter2\nthree\n');
    expect(err).toContain('zwei ü\n');
  });

  it('is not written by a second start of the application', async () => {
    await runHost(`console.log('The application runs already');`);
    expect(readdirSync(folder)).toEqual(['host.mjs']);
  });

  it('starts a new file when the current one is full', async () => {
    // Leaves room for exactly '1' and its line break, since a file may reach the limit. The next
    // line then moves the full file over the older one.
    write('app-console.log', 'x'.repeat(LIMIT - 2));
    write('app-console.old.log', 'older');
    await runHost(`
      log.openFile();
      console.log('1');
      await log.getConsoleOutput();
      console.log('2');`);
    expect(sizeOf('app-console.old.log')).toBe(LIMIT);
    expect(live()).toBe('2\n');
  });

  it('never uses more disk space than two full files', async () => {
    // Writes about 13 MB, more than two files hold. Each 'ü' takes two bytes, so a count of
    // characters instead of bytes would miss the limit. The short sleeps let the timer store text
    // in between.
    await runHost(`
      log.openFile();
      for (let line = 0; line < 13_000; line++) {
        console.log(line + ' ' + 'ü'.repeat(500));
        if (line % 100 === 0) await sleep(1);
      }`);
    expect(sizeOf('app-console.log')).toBeLessThanOrEqual(LIMIT);
    expect(sizeOf('app-console.old.log')).toBeLessThanOrEqual(LIMIT);
    expect(live()).toContain('\n12999 ');

    rmSync(join(folder, 'app-console.old.log'), { force: true });
    // A folder that is not empty blocks the rename, so the full file must be emptied instead.
    mkdirSync(join(folder, 'app-console.old.log', 'in the way'), { recursive: true });
    write('app-console.log', 'x'.repeat(LIMIT));
    await runHost(`log.openFile(); console.log('new'); await log.getConsoleOutput();`);
    expect(live()).toBe('new\n');
  });

  it('keeps text pending while the file cannot be written, without stopping the host', async () => {
    // A folder in place of the file makes each attempt to open it fail until the host removes it.
    mkdirSync(join(folder, 'app-console.log'));
    const { out, err } = await runHost(`
      log.openFile();
      console.log('one');
      const report = await log.getConsoleOutput();
      rmdirSync(process.argv[2] + '/app-console.log');
      console.log('two');
      console.log('[' + report + '][' + await log.getConsoleOutput() + ']');`);
    const heading = '=== CURRENT RUN CONSOLE OUTPUT (app-console.log) ===';
    expect(out).toBe(`one\ntwo\n[one\n][${heading}\none\ntwo\n]\n`);
    // The error goes straight to the terminal. If it were recorded too, it would show up in the
    // second report.
    expect(err).toMatch(/^\[AppConsoleLogger Error\] EISDIR.*\n$/);
  });

  it('does not end the host when its terminal is closed', async () => {
    const host = await startHost(`
      log.openFile();
      for (let line = 0; line < 5; line++) {
        process.stdout.write('line ' + line + '\\n');
        await sleep(50);
      }`);
    // Later writes to stdout fail in the host. Each line is recorded before it is printed, so the
    // file still gets it.
    host.stdout.destroy();
    await text(host.stderr);
    expect(live()).toContain('line 4');
  });
});

describe('a report', () => {
  const PREVIOUS = '=== PREVIOUS RUN CONSOLE OUTPUT (app-console.old.log) ===';
  const CURRENT = '=== CURRENT RUN CONSOLE OUTPUT (app-console.log) ===';

  // In the case of two runs, the line break of the old text and the two of the separator make
  // three. An old file of exactly `LIMIT` bytes is already left out.
  it.each([
    ['nothing', undefined, undefined, 'No console output recorded.'],
    ['blanks', undefined, ' \n', 'No console output recorded.'],
    ['one run', undefined, 'b\n', `${CURRENT}\nb\n`],
    ['two runs', 'a\n', 'b\n', `${PREVIOUS}\na\n\n\n${CURRENT}\nb\n`],
    ['an old file above the size limit', 'a'.repeat(LIMIT), 'b\n', `${CURRENT}\nb\n`],
  ])('contains %s', async (_, old, current, report) => {
    if (old !== undefined) write('app-console.old.log', old);
    if (current !== undefined) write('app-console.log', current);
    expect(await new AppConsoleLogger(folder, String).getConsoleOutput()).toBe(report);
  });

  it('contains at most the latest 10 MiB, without broken characters', async () => {
    // The last 10 MiB begin in the middle of an 'ü': 5 bytes are digits, which leaves an odd
    // number for two-byte characters. The half character is dropped, hence one byte less.
    write('app-console.log', `${'ü'.repeat(LIMIT)}12345`);
    const report = await new AppConsoleLogger(folder, String).getConsoleOutput();
    expect(Buffer.byteLength(report)).toBe(2 * LIMIT - 1);
    expect(report).toMatch(/^ü+12345$/);
  });
});

it("deletes old logs, shortens the tunnel agent's log and changes no other file", async () => {
  // Whole seconds keep the file times exact, so that 'week.log' is precisely a week old and stays:
  // only older files are deleted.
  const now = Math.floor(Date.now() / 1000) * 1000;
  const weekAgo = now - 7 * 24 * 60 * 60 * 1000;
  const ages: Readonly<Record<string, number>> = {
    'old.log': weekAgo - 1000,
    'OLD.LOG.old': weekAgo - 1000,
    'a.old.log.1': weekAgo - 1000,
    'servers.json.1-a.tmp': weekAgo - 1000,
    'app-console.old.log': weekAgo - 1000,
    'App-Console.log': weekAgo - 1000,
    'week.log': weekAgo,
    'servers.json': 0,
    catalog: 0,
  };
  for (const [name, time] of Object.entries(ages)) {
    write(name, '');
    utimesSync(join(folder, name), time / 1000, time / 1000);
  }
  // The name and the age would fit, but only files are deleted.
  mkdirSync(join(folder, 'folder.log'));
  utimesSync(join(folder, 'folder.log'), 0, 0);
  // One byte above the limit of 10 MiB, so only the last 2 MiB, the 'b' part, remain.
  write('PLAYIT.log', Buffer.concat([Buffer.alloc(8 * MB + 1, 'a'), Buffer.alloc(2 * MB, 'b')]));
  await removeOldLogs(folder, now);
  await shortenTunnelLog(folder);
  const left = ['App-Console.log', 'PLAYIT.log', 'catalog', 'folder.log', 'servers.json', 'week.log'];
  expect(readdirSync(folder).sort()).toEqual(left);
  expect(readFileSync(join(folder, 'PLAYIT.log')).equals(Buffer.alloc(2 * MB, 'b'))).toBe(true);

  // Exactly 10 MiB is still allowed, so nothing is cut.
  write('PLAYIT.log', Buffer.alloc(10 * MB));
  await shortenTunnelLog(folder);
  expect(sizeOf('PLAYIT.log')).toBe(10 * MB);
});
