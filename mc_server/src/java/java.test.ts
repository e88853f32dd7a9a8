import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { setUpJava } from '#node/java/testing/setup';
import { installGame } from '../../../sandbox/game';
import { JAVA, writeJdk } from '../../../sandbox/stand-ins/java-vendor';
import { TestService } from '../testing/service';

const setup = setUpJava();
const services: TestService[] = [];

/** Starts a service for a new server that shares the managed runtimes with the others. */
async function start(name: string): Promise<TestService> {
  const folder = join(setup.dataDir, name);
  await installGame(folder);
  const service = await TestService.start(folder, {
    env: { ...setup.vendor.environment(), MC_SERVER_DATA_DIR: setup.dataDir },
  });
  services.push(service);
  return service;
}

let javaPath: string;
beforeEach(async () => {
  javaPath = join(setup.root, `jdk-21/${JAVA}`);
  await writeJdk(join(setup.root, 'jdk-21'), '21.0.3+9');
});
afterEach(async () => {
  // splice also empties the list, so the next test doesn't end these services again.
  await Promise.all(services.splice(0).map((service) => service.end()));
});

const downloads = () => setup.vendor.requests.filter(({ path }) => /^\/assets\/.*gz$/.test(path)).length;

test('two servers that start together share one new runtime', async () => {
  const both = await Promise.all([start('One'), start('Two')]);
  const answers = await Promise.all(both.map((service) => service.post('/start', { javaPath, ramMB: 64 })));
  expect(answers.map(({ status }) => status)).toEqual([200, 200]);
  const [one, two] = answers.map(({ body }) => body.managedJavaUpdate);
  // Either service may be the first to take the update lock, hence the sorting. The other looks
  // again once it holds the lock, finds the new runtime and answers "current".
  expect([one.status, two.status].sort()).toEqual(['current', 'updated']);
  expect(one.javaPath).toBe(two.javaPath);
  expect(downloads()).toBe(1);
  const console = await both[0].watch();
  await console.until(/Checking for Java 21 patch updates/);
  await console.until(/Done \(/);
  // The route now leads to the updated runtime, although the older jdk-21 folder was there first.
  expect((await both[0].get('/java/21/path')).body).toEqual({ path: one.javaPath });
});

test('the routes list, find and install runtimes', async () => {
  const service = await start('One');
  expect((await service.get('/java')).body).toEqual({ javas: [{ version: '21.0.3', path: javaPath }] });
  expect(await service.get('/java/abc/path')).toEqual({ status: 400, body: { error: 'invalid version' } });
  const missing = { status: 404, body: { error: 'Java 17 not installed' } };
  expect(await service.get('/java/17/path')).toEqual(missing);

  const failed = { status: 500, body: { error: 'Java installation failed' } };
  // "21x" is not all digits, so the route hands NaN to the installer. The answer carries only the
  // general text and not the cause.
  expect(await service.post('/java/21x/install')).toEqual(failed);
  expect(await service.post('/java/18/install')).toEqual(failed); // the vendor does not offer this version
  expect(readdirSync(setup.root)).toEqual(['jdk-21']);
  // Both requests succeed, but the second must join or find the first installation: only one
  // archive is downloaded.
  const installs = await Promise.all([service.post('/java/17/install'), service.post('/java/17/install')]);
  expect(installs).toEqual(Array(2).fill({ status: 200, body: { installed: true } }));
  expect(downloads()).toBe(1);
  expect((await service.get('/java/17/path')).body).toEqual({ path: join(setup.root, `jdk-17/${JAVA}`) });
});
