/*
 * Checks that a service killed at any moment leaves the mods folder and the record of installed
 * jars in agreement. The functions that change the disk are replaced by counting versions, and one
 * of them hangs when the counter reaches zero. Each case is repeated with the halt one change
 * later until the work runs to its end. After each run, a newly loaded service reads the same
 * folder and its view is compared with the disk.
 */
import { existsSync, promises as files, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { StandIn } from '../../../sandbox/frame';
import { zipOf } from '../../../sandbox/zip';

/** A service comes to a halt before its change to the disk of this number, as if it had been killed there. */
let changesLeft = Number.POSITIVE_INFINITY;
let halt = () => {};

for (const name of ['mkdir', 'open', 'rename', 'unlink', 'rm'] as const) {
  const original = files[name] as (...given: unknown[]) => Promise<unknown>;
  Object.assign(files, {
    [name]: (...given: unknown[]) => {
      // Opening a file for reading changes nothing and is not counted; without flags, `open` also
      // reads. The order of the conditions matters, because the counter goes down only when the
      // second one is evaluated. Infinity minus one is still Infinity, so nothing halts outside a
      // measured run.
      if ((name === 'open' && (given[1] ?? 'r') === 'r') || --changesLeft !== 0) return original(...given);
      halt();
      return new Promise(() => {});
    },
  });
}
// Passes the replaced functions on to modules that import them by name from `node:fs/promises`.
// Without this, they would keep calling the originals.
syncBuiltinESMExports();

const root = mkdtempSync(join(tmpdir(), 'vezorivarive-content-cut-'));
const jarOf = (version: string) => zipOf({ 'fabric.mod.json': JSON.stringify({ id: 'lantern', version }) });
const jars = new StandIn('jars', {
  'GET /:build.jar': async (_request, { build = '' }) => ({ body: await jarOf(build) }),
});
beforeAll(() => jars.start());
afterAll(async () => {
  await jars.stop();
  rmSync(root, { recursive: true });
});

/** The modules of a new service in a folder. */
async function openService(serverDir: string) {
  // A killed process loses its memory, so the modules are loaded afresh. The halted work also
  // still holds its turn in the old queue of installations, and a new one would wait behind it
  // forever.
  vi.resetModules();
  const { configure } = await import('../configuration');
  configure({ serverDir, authToken: '', port: 0, host: '127.0.0.1', dataDir: root, javaPath: 'java' });
  return {
    ...(await import('./install')),
    ...(await import('./deletion')),
    ...(await import('../jars')),
  };
}

type Service = Awaited<ReturnType<typeof openService>>;
const install = (service: Service, build: 'old' | 'new') =>
  service.installModJars([
    { fileName: 'lantern.jar', fileUrl: `${jars.url}/${build}.jar`, projectId: 'Lantern1', versionId: build },
  ]);

/**
 * Each case holds the work, the build installed before it and the build expected after it.
 * `undefined` stands for no jar.
 */
const CASES: Readonly<Record<string, readonly [(service: Service) => Promise<unknown>, ...unknown[]]>> = {
  'a first installation': [(service) => install(service, 'new'), undefined, 'new'],
  'a new build of the same name': [(service) => install(service, 'new'), 'old', 'new'],
  'a removal': [(service) => service.deleteModFile('lantern.jar'), 'old', undefined],
};

it.each(Object.entries(CASES))(
  '%s that is cut short anywhere leaves jar and record alike',
  async (name, [work, before, after]) => {
    const found = new Set<unknown>();
    for (let changes = 1, isCut = true; isCut; changes++) {
      const serverDir = join(root, `${name} ${changes}`);
      mkdirSync(serverDir);
      const service = await openService(serverDir);
      if (before) await install(service, 'old');
      else writeFileSync(join(serverDir, 'server.properties'), '');

      isCut = false;
      const halted = new Promise<void>((resolve) => {
        halt = () => {
          isCut = true;
          resolve();
        };
      });
      // Counting starts only now, so that the preparation above is not cut. It is switched off
      // again after the race, because the check below may change the disk too.
      changesLeft = changes;
      await Promise.race([work(service), halted]);
      changesLeft = Number.POSITIVE_INFINITY;

      const next = await openService(serverDir);
      const [jar, ...others] = await next.readInstalledJars();
      expect(others).toEqual([]);
      expect(existsSync(join(serverDir, 'mods', 'lantern.jar'))).toBe(jar !== undefined);
      if (jar) expect(await next.isUntouched(jar), `before change ${changes}`).toBe(true);
      found.add(jar?.versionId);
    }
    // A set keeps the order in which its values were first added. For a new build this must be
    // `old`, then `new`: early cuts leave the old state, later ones the new state, and no third
    // state appears.
    expect([...found]).toEqual([before, after]);
  },
);
