import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { parse } from 'yaml';
import type { ServerRecord } from '#shared/types/server-record';
import { freePort } from '../../../sandbox/free-port';
import { bedrock } from '../../../sandbox/stand-ins/bedrock';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { geyser } from '../../../sandbox/stand-ins/geyser';
import { router } from '../../../sandbox/stand-ins/router';
import { stun } from '../../../sandbox/stand-ins/stun';
import { setUpServers } from '../services/servers/running/testing/setup';

vi.setConfig({ testTimeout: 120_000 });

const standIns = [bedrock(), geyser(), connectivity(), router(), stun()];
let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers(...standIns);
});
afterAll(() => setup.leave());

/**
 * Reads the file at each call, because a start can rewrite it. Without a port line the result is
 * NaN, which fails the comparisons instead of passing for a port.
 */
const portOf = (id: string) =>
  Number(/server-port=(\d+)/.exec(readFileSync(join(setup.folder, id, 'server.properties'), 'utf8'))?.[1]);
/**
 * Looks at the latest status alone, so an earlier online from before a crash does not end the
 * wait.
 */
const becomes = (id: string, status: string) =>
  setup.page.until(() => setup.page.statuses(id).at(-1) === status);

it('a server whose port is taken gets the next free port, keeps it and warns the user', async () => {
  const { startExistingServer, restartExistingServer, stopExistingServer, sendCommand } = setup.runtime;
  const taken = await freePort();
  const stranger = createServer().listen(taken);
  // The port is taken only once the stranger listens. Without this wait the server could start
  // first and keep the port.
  await once(stranger, 'listening');
  // Both servers ask for the same taken port. The motd shows that moving the port leaves the other
  // settings alone.
  const game = { properties: { 'server-port': taken, motd: 'mine' } };
  await setup.addServer('late-comer', { autoRestartOnCrash: true }, game);
  await setup.addServer('neighbour', {}, game);

  const started = await startExistingServer('late-comer');
  const port = portOf('late-comer');
  expect(port).toBeGreaterThan(taken);
  const values = { server: 'late-comer', taken, port };
  expect(started).toEqual({ success: true, warnings: [{ code: 'portMoved', values }] });
  expect(readFileSync(join(setup.folder, 'late-comer', 'server.properties'), 'utf8')).toContain('motd=mine');
  // The old port becomes free here, yet the restart below must give no warning and the server must
  // stay on its new port.
  stranger.close();

  expect(await restartExistingServer('late-comer')).toEqual({ success: true });
  // The exit code makes this a crash and not a normal stop, which is what autoRestartOnCrash
  // reacts to.
  await sendCommand('late-comer', 'exit 1');
  await becomes('late-comer', 'offline');
  // The crashed server restarts, and no other server takes its port meanwhile.
  writeFileSync(join(setup.folder, 'neighbour', 'server.properties'), `server-port=${port}`);
  // The neighbour asks for the port of a server that is offline at this moment. Nothing listens
  // there, so a mere check for a free port would hand it over, and the restarting server would
  // lose it.
  expect(await startExistingServer('neighbour')).toMatchObject({ warnings: [{ code: 'portMoved' }] });
  await becomes('late-comer', 'online');
  expect(portOf('late-comer')).toBe(port);
  expect(portOf('neighbour')).toBeGreaterThan(port);
  for (const id of ['late-comer', 'neighbour']) await stopExistingServer(id, { waitForFullState: true });
});

it('a Bedrock player from outside the home network joins', async () => {
  const properties = { 'server-port': await freePort() };
  const version = '1.26.60.2';
  await setup.addServer('bedrock', { serverType: 'bedrock' }, { edition: 'bedrock', version, properties });
  writeFileSync(join(setup.folder, 'bedrock', 'bedrock-version.json'), JSON.stringify({ version }));
  expect(await setup.runtime.startExistingServer('bedrock')).toEqual({ success: true });
  // The player's address lies outside the home network, and it differs from the address that the
  // hint below tells the user to forward.
  await setup.runtime.sendCommand('bedrock', 'join Mara 198.51.100.200');
  const { getCachedServerStatus } = setup.runtime;
  // The command has no answer that tells of the join, so the cached status is polled until the
  // player appears in it.
  await setup.page.until(() => getCachedServerStatus('bedrock')?.onlinePlayers?.includes('Mara'));
  const { outside } = getCachedServerStatus('bedrock') ?? {};
  expect(outside).toMatchObject({ code: 'bedrockNeedsForwarding', values: { address: '198.51.100.4' } });
  await setup.runtime.stopExistingServer('bedrock', { waitForFullState: true });
});

it('a copy of a server does not take the port of the original, even if the copy starts first', async () => {
  const port = await freePort();
  await setup.addServer('harbour', { startOnAppLaunch: true }, { properties: { 'server-port': port } });
  const copy = (await setup.page.ask('copy-server', { serverId: 'harbour' })) as ServerRecord;
  // The original is not running, so its port is free now. The copy must still choose another one,
  // and without a warning.
  expect(await setup.runtime.startExistingServer(copy.id)).toEqual({ success: true });
  const portOfCopy = portOf('harbour-copy');
  expect(portOfCopy).not.toBe(port);
  expect(await setup.runtime.startExistingServer('harbour')).toEqual({ success: true });
  expect(portOf('harbour')).toBe(port);
  await setup.runtime.stopExistingServer(copy.id, { waitForFullState: true });
  // The original runs during this second start, which would expose a copy that had gone back to
  // the copied port.
  expect(await setup.runtime.startExistingServer(copy.id)).toEqual({ success: true });
  expect(portOf('harbour-copy')).toBe(portOfCopy); // the copy keeps its port
  for (const id of [copy.id, 'harbour']) await setup.runtime.stopExistingServer(id);
});

it('two servers get different ports for Bedrock players', async () => {
  const config = (id: string) => join(setup.folder, id, 'plugins', 'Geyser-Spigot', 'config.yml');
  const taken = await freePort();
  const ids = ['first', 'second'];
  for (const id of ids) {
    const record = { serverType: 'paper', vezorivariveContentEnabled: false } as const;
    await setup.addServer(id, record);
    mkdirSync(join(config(id), '..'), { recursive: true });
    writeFileSync(join(setup.folder, id, 'plugins', 'Geyser-Spigot.jar'), '');
    // The file has two keys named port and a comment. The edit must reach the one under bedrock
    // and keep the comment, which parsing and writing the whole file again would lose.
    writeFileSync(config(id), `# mine\nbedrock:\n  port: ${taken}\nremote:\n  port: 1\n`);
  }
  const answers = [];
  // The servers start one after the other, so it is certain that the first keeps the port and the
  // second has to move.
  for (const id of ids) answers.push(await setup.runtime.startExistingServer(id));

  const port = parse(readFileSync(config('second'), 'utf8')).bedrock.port;
  expect(port).toBeGreaterThan(taken);
  const values = { server: 'second', taken, port };
  expect(answers).toEqual([
    { success: true },
    { success: true, warnings: [{ code: 'bedrockPortMoved', values }] },
  ]);
  expect(parse(readFileSync(config('first'), 'utf8')).bedrock.port).toBe(taken);
  expect(readFileSync(config('second'), 'utf8')).toContain('# mine');
  expect(await setup.list.getServerRecord('second')).toMatchObject({ bedrockPort: port });
  // The first server still runs on the contested port. An answer without warnings shows that the
  // second did not have to move again.
  expect(await setup.runtime.restartExistingServer('second')).toEqual({ success: true });
});
