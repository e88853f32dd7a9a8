import { spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { create, extract } from 'tar';
import { afterEach, expect, test, vi } from 'vitest';
import { isAlive, runProgram } from '#node/processes';
import { writeServicesFile } from '../sandbox/services-file';
import { createUpdateFeed } from '../sandbox/stand-ins/updates';
import { makePackages } from '../scripts/package.mjs';
import { writeFeed } from '../scripts/packaging/feed.mjs';
import { ownSystem } from '../scripts/packaging/systems.mjs';
import { freePort, RunningApplication } from './application';

const NEXT = '99.0.0';
const { version } = JSON.parse(readFileSync('package.json', 'utf8')) as { version: string };

const after: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of after.splice(0).reverse()) await end();
});

/** Everything that lies in a folder, with forward slashes. */
const filesIn = (folder: string): readonly string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1));

/** The same application under another version. */
async function makeNext(application: string, folder: string): Promise<string> {
  const next = join(folder, 'VezorIvarive');
  cpSync(application, next, { recursive: true });
  for (const name of filesIn(next).filter((file) => /^(dist\/.*\.js|package\.json)$/.test(file))) {
    const text = readFileSync(join(next, name), 'utf8');
    if (text.includes(version)) writeFileSync(join(next, name), text.replaceAll(version, NEXT));
  }
  const archive = join(folder, `VezorIvarive-${NEXT}-${ownSystem()}.tar.gz`);
  await create({ file: archive, gzip: { level: 1 }, cwd: folder }, ['VezorIvarive']);
  rmSync(next, { recursive: true });
  return archive;
}

/** The host that works with a user-data folder, whoever started it. */
const hostOf = (userData: string): number | undefined =>
  readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .find((pid) => {
      try {
        const [, script, ...args] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
        return script?.endsWith('/dist/main.js') && args.includes(`--user-data=${userData}`);
      } catch {
        return false;
      }
    });

const seen = (page: Page) =>
  page.evaluate(async () => {
    // The page itself changes the last: it shows what is new.
    const { lastSeenVersion, ...preferences } = await window.hostBridge.getUserPreferences();
    return { version: await window.hostBridge.getAppVersion(), preferences };
  });

test('a package runs where it is unpacked, and renews itself with servers and settings as they were', async () => {
  mkdirSync('dist/test-users', { recursive: true });
  const home = mkdtempSync(join(process.cwd(), 'dist/test-users', `user-${process.pid}-`));
  after.push(() => rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));
  const shop = join(home, 'shop');
  await makePackages({ system: ownSystem(), out: shop, kinds: ['folder'], usesOwnNode: true, say: () => {} });

  const place = join(home, 'My apps');
  mkdirSync(place);
  await extract({ file: join(shop, `VezorIvarive-${version}-${ownSystem()}.tar.gz`), cwd: place });
  const application = join(place, 'VezorIvarive');
  expect(readdirSync(application).sort()).toEqual(
    ['dist', 'node', 'node_modules', 'package.json', 'resources', 'vezorivarive'].sort(),
  );
  expect(filesIn(application).filter((file) => /\.(tsx?|map)$/.test(file))).toEqual([]);
  const native =
    "import('@napi-rs/keyring').then(() => import('node-datachannel')).then(() => console.log('fine'))";
  const loaded = await runProgram(join(application, 'node/node'), ['-e', native], { cwd: application });
  expect(loaded).toMatchObject({ stdout: 'fine\n', stderr: '' });

  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const keyFile = join(home, 'key.pem');
  writeFileSync(keyFile, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  vi.stubEnv('VEZORIVARIVE_SIGNING_KEY', keyFile);
  after.push(() => vi.unstubAllEnvs());
  const next = await makeNext(application, shop);
  const system = ownSystem();
  writeFeed(shop, { system, family: 'linux', version: NEXT, files: [next], channel: 'latest' });

  const feed = await createUpdateFeed(
    shop,
    publicKey.export({ type: 'spki', format: 'pem' }).toString(),
  ).start();
  after.push(() => feed.stop());
  const services = join(home, 'services.json');
  writeServicesFile([feed], services);

  const userData = join(home, 'user-data');
  const world = join(home, 'servers', 'Old world');
  mkdirSync(world, { recursive: true });
  mkdirSync(userData);
  const servers = [{ id: 'one', name: 'Old world', serverPath: world, serverType: 'vanilla', ram: 1024 }];
  writeFileSync(join(userData, 'servers.json'), JSON.stringify(servers));
  const preferences = { initialSetupCompleted: true, lastSeenVersion: version, closeBehavior: 'tray' };
  writeFileSync(join(userData, 'user-preferences.json'), JSON.stringify(preferences));

  const port = await freePort();
  const first = new RunningApplication(
    spawn(join(application, 'vezorivarive'), [`--user-data=${userData}`, `--remote-debugging-port=${port}`], {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        PATH: process.env.PATH,
        HOME: home,
        VEZORIVARIVE_SERVICES: services,
        DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nonexistent',
      },
    }),
  );
  after.push(() => first.kill());
  const before = await seen(await first.attach(port));
  expect(before).toMatchObject({ version, preferences: { closeBehavior: 'tray' } });
  expect(await first.exited, first.output).toBe(0);

  // The new version was started by the old one.
  const pid = await vi.waitUntil(() => hostOf(userData), { timeout: 20_000 });
  const second = new RunningApplication(spawn('tail', [`--pid=${pid}`, '-f', '/dev/null']));
  after.push(async () => {
    if (isAlive(pid)) process.kill(pid);
    await second.exited;
  });
  const now = await seen(await second.attach(port));
  expect(now).toEqual({ ...before, version: NEXT });
  const [kept] = JSON.parse(readFileSync(join(userData, 'servers.json'), 'utf8'));
  expect(kept).toMatchObject(servers[0] ?? {});
  await vi.waitUntil(() => readdirSync(place).join() === 'VezorIvarive', { timeout: 20_000 });
});
