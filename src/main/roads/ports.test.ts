import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { parse } from 'yaml';
import { writeServicesFile } from '../../../sandbox/services-file';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { geyser } from '../../../sandbox/stand-ins/geyser';
import { stageServers } from '../services/servers/running/testing/stage';

vi.setConfig({ testTimeout: 120_000 });

const standIns = [geyser(), connectivity()];
let stage: Awaited<ReturnType<typeof stageServers>>;
beforeAll(async () => {
  await Promise.all(standIns.map((standIn) => standIn.start()));
  stage = await stageServers();
  const file = join(stage.folder, 'services.json');
  writeServicesFile(standIns, file);
  vi.stubEnv('VEZORIVARIVE_SERVICES', file);
});
afterAll(async () => {
  await stage.leave();
  await Promise.all(standIns.map((standIn) => standIn.stop()));
});

/**
 * Reads the port from disk, not from the runtime; a file without the line gives `NaN`, which fails
 * the comparisons.
 */
const portOf = (id: string) =>
  Number(/server-port=(\d+)/.exec(readFileSync(join(stage.folder, id, 'server.properties'), 'utf8'))?.[1]);
/**
 * Looks at the latest status only, so an earlier `online` does not satisfy a later wait.
 */
const becomes = (id: string, status: string) =>
  stage.page.until(() => stage.page.statuses(id).at(-1) === status);

it('a server whose port is taken gets the next free one, keeps it from then on, and says so', async () => {
  const { startExistingServer, restartExistingServer, stopExistingServer, sendCommand } = stage.runtime;
  // Port 0 lets the system pick a free one, and the open listener keeps it taken during the first
  // start.
  const stranger = createServer().listen(0);
  await once(stranger, 'listening');
  const { port: taken } = stranger.address() as AddressInfo;
  const game = { properties: { 'server-port': taken, motd: 'mine' } };
  await stage.addServer('late-comer', { autoRestartOnCrash: true }, game);
  await stage.addServer('neighbour', {}, game);

  const started = await startExistingServer('late-comer');
  const port = portOf('late-comer');
  expect(port).toBeGreaterThan(taken);
  const values = { server: 'late-comer', taken, port };
  expect(started).toEqual({ success: true, warnings: [{ code: 'portMoved', values }] });
  expect(readFileSync(join(stage.folder, 'late-comer', 'server.properties'), 'utf8')).toContain('motd=mine');
  // The original port is free again, yet the restart has to stay on the moved one and give no
  // warning.
  stranger.close();

  expect(await restartExistingServer('late-comer')).toEqual({ success: true });
  await sendCommand('late-comer', 'exit 1');
  await becomes('late-comer', 'offline');
  // It comes back, and nobody takes its port in between.
  writeFileSync(join(stage.folder, 'neighbour', 'server.properties'), `server-port=${port}`);
  // `neighbour` now asks for the very port of the crashed server, which is offline at this moment,
  // and must be moved past it.
  expect(await startExistingServer('neighbour')).toMatchObject({ warnings: [{ code: 'portMoved' }] });
  await becomes('late-comer', 'online');
  expect(portOf('late-comer')).toBe(port);
  expect(portOf('neighbour')).toBeGreaterThan(port);
  for (const id of ['late-comer', 'neighbour']) await stopExistingServer(id, { waitForFullState: true });
});

it('two servers let Bedrock players in on ports of their own', async () => {
  const config = (id: string) => join(stage.folder, id, 'plugins', 'Geyser-Spigot', 'config.yml');
  const ids = ['first', 'second'];
  for (const id of ids) {
    const record = { serverType: 'paper', vezorivariveContentEnabled: false } as const;
    await stage.addServer(id, record);
    mkdirSync(join(config(id), '..'), { recursive: true });
    writeFileSync(join(stage.folder, id, 'plugins', 'Geyser-Spigot.jar'), '');
    // Both servers ask for 29132, so the second has to move to 29133.
    writeFileSync(config(id), '# mine\nbedrock:\n  port: 29132\nremote:\n  port: 1\n');
  }
  const answers = [];
  // One after another, because the order decides who keeps the port; starting them together would
  // leave that open.
  for (const id of ids) answers.push(await stage.runtime.startExistingServer(id));

  const values = { server: 'second', taken: 29132, port: 29133 };
  expect(answers).toEqual([
    { success: true },
    { success: true, warnings: [{ code: 'bedrockPortMoved', values }] },
  ]);
  expect(ids.map((id) => parse(readFileSync(config(id), 'utf8')))).toMatchObject([
    { bedrock: { port: 29132 } },
    { bedrock: { port: 29133 } },
  ]);
  // The user's comment survives only if the file is edited in place; writing back parsed YAML
  // values would drop it.
  expect(readFileSync(config('second'), 'utf8')).toContain('# mine');
  expect(await stage.list.getServerRecord('second')).toMatchObject({ bedrockPort: 29133 });
  // The recorded port is taken up again, so a restart has nothing to warn about.
  expect(await stage.runtime.restartExistingServer('second')).toEqual({ success: true });
});
