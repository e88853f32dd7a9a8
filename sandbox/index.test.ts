import { execSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { expect, test, vi } from 'vitest';

vi.setConfig({ testTimeout: 120_000 }); // the test builds the whole sandbox

/** Replaces the application: prints how it was started and runs until it is asked to end. */
const APPLICATION = `
  const fs = require('node:fs'), file = process.env.VEZORIVARIVE_SERVICES;
  const { argv, env } = process;
  console.log('started ' + JSON.stringify({ args: argv.slice(2), env, file, services: JSON.parse(fs.readFileSync(file)) }));
  process.on('SIGTERM', () => process.exit(7));
  setInterval(() => {}, 1000);
`;

test('the application runs among the stand-ins, accepts their faults, and all end together', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'sandbox-run-'));
  const program = join(folder, 'sandbox.mjs');
  const scripts = new URL('../scripts/build.mjs', import.meta.url).href;
  const { nodeBuild } = (await import(scripts)) as { nodeBuild: BuildOptions };
  await build({ ...nodeBuild, entryPoints: ['sandbox/index.ts'], outfile: program, packages: 'external' });
  // The bundle keeps its packages external, so Node looks for them in a `node_modules` beside the
  // bundle.
  symlinkSync(resolve('node_modules'), join(folder, 'node_modules'), 'junction');
  symlinkSync(resolve('sandbox'), join(folder, 'sandbox'), 'junction'); // the project folder without its build
  writeFileSync(join(folder, 'main.cjs'), APPLICATION);
  await build({
    entryPoints: [join(folder, 'main.cjs')],
    outfile: join(folder, 'dist', 'main.js'),
    platform: 'node',
  });

  // The sandbox starts `dist/main.js` relative to its working directory, so `cwd` makes it find
  // the replacement program.
  const sandbox = spawn(process.execPath, [program, '--hidden'], { cwd: folder });
  try {
    let output = '';
    for (const stream of [sandbox.stdout, sandbox.stderr]) stream.on('data', (chunk) => (output += chunk));
    // Until the whole line has arrived, `JSON.parse` throws on an empty or partial text, and
    // `waitFor` tries again.
    const { args, env, file, services } = await vi.waitFor(
      () => JSON.parse(/started (.*)/.exec(output)?.[1] ?? ''),
      60_000,
    );
    expect(args).toEqual([expect.stringMatching(/^--user-data=.*vezorivarive-sandbox/), '--hidden']);

    // The printed command gives a second user the same stand-ins.
    const [, secondUser = ''] = /A second user: +(.*)npm start/.exec(output) ?? [];
    const given = execSync(`${secondUser} node -p "JSON.stringify(process.env)"`, { cwd: folder });
    // Leaves only the variables that the sandbox added or changed, since the rest is inherited
    // from this test anyway.
    const ofSandbox = Object.entries(env).filter(([name, value]) => value !== process.env[name]);
    expect(ofSandbox.length).toBeGreaterThan(3);
    expect(JSON.parse(given.toString())).toMatchObject(Object.fromEntries(ofSandbox));

    const [probe] = services.connectivityProbes;
    const control = /http:\S+(?=\/backend)/.exec(output)?.[0];
    const tell = async (what: string, body?: string) =>
      (await fetch(control + what, { method: 'POST', body })).status;
    expect((await fetch(probe)).status).toBe(204);
    expect(await tell('/connectivity', '{"refuse":503}')).toBe(204);
    expect((await fetch(probe)).status).toBe(503);
    expect(await tell('/connectivity/stop')).toBe(204);
    await expect(fetch(probe)).rejects.toThrow();
    expect(await tell('/connectivity/start')).toBe(204);
    // Stopping and starting leave the behaviour as it was, so the 503 would return without this
    // empty one.
    expect(await tell('/connectivity', '{}')).toBe(204);
    expect((await fetch(probe)).status).toBe(204);
    expect(await tell('/weather/stop')).toBe(404);

    sandbox.kill('SIGTERM');
    // The 7 comes from the SIGTERM handler of the replacement program: the sandbox passes the
    // signal on and takes over the exit code.
    expect(await once(sandbox, 'exit')).toEqual([7, null]);
    expect(existsSync(file)).toBe(false);
    await expect(fetch(probe)).rejects.toThrow();
  } finally {
    sandbox.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true });
  }
});
