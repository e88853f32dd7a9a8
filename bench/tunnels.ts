/*
 * Measures whether the start of a game server slows down when the tunnel service does not answer.
 * It prepares a user's folder with one installed server, opens the application, gives the server a
 * tunnel, and then times starts from within the application's page. The same measurement runs
 * twice, first with a tunnel service that answers and then with one that delays, and the first
 * median sets the limit for the second.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { installGame } from '../sandbox/game';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { freePort, TestUser } from '../tests/application';
import { OutsideWorld } from '../tests/outside-world';
import { type Figure, median } from './figure';

const RUNS = 5;
const KEY = 'sandbox-free-friends';

/** The time from the click on Start until players can join. */
async function start(serverId: string): Promise<number> {
  const { ipc } = window.hostBridge;
  // Subscribes before the start is requested, so that an early online status is not missed.
  const online = new Promise<void>((resolve) => {
    const stop = ipc.on('server-status-store-update', ({ status }) => {
      if (status !== 'online') return;
      stop();
      resolve();
    });
  });
  const begun = performance.now();
  const answer = await ipc.invoke('start-existing-server', { serverId });
  if (!answer.success) throw new Error(JSON.stringify(answer));
  await online;
  // Taken before the stop, which is awaited but does not count.
  const took = performance.now() - begun;
  await ipc.invoke('stop-existing-server', { serverId, waitForFullState: true });
  return took;
}

export async function benchTunnels(): Promise<readonly Figure[]> {
  const user = new TestUser();
  const tunnels = tunnelService();
  tunnels.settings.pollsUntilReady = 0;
  const world = await OutsideWorld.start(user, [tunnels]);
  try {
    const serverPath = join(user.home, 'servers', 'friends');
    await installGame(serverPath, { properties: { 'server-port': await freePort() } });
    mkdirSync(user.userData, { recursive: true });
    writeFileSync(join(user.userData, 'playit_agent_key'), KEY);
    const record = { id: 'friends', name: 'Friends', serverPath, serverType: 'vanilla', ram: 256 };
    writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([record]));

    const { page } = await user.open({ env: { ...world.env, ...TUNNEL_AGENT } });
    await page.getByRole('heading').first().waitFor();
    const given = await page.evaluate(() =>
      window.hostBridge.ipc.invoke('create-tunnel', { localPort: 25565, tunnelType: 'minecraft-java' }),
    );
    if (!given.success) throw new Error(given.message);
    await page.evaluate(
      (tunnelId) =>
        window.hostBridge.ipc.invoke('update-server', {
          serverId: 'friends',
          updates: { tunnels: [{ tunnelId, mainJava: true }] },
        }),
      given.data.tunnelId,
    );
    const measure = async () => {
      const times: number[] = [];
      for (let run = 0; run < RUNS; run++) times.push(await page.evaluate(start, 'friends'));
      return median(times);
    };
    await page.evaluate(start, 'friends'); // warm-up: the first start creates files
    const answered = await measure();
    // A start that waited for one such answer would take a minute, far beyond the limit: 2000 ms
    // with answers allow 2600 ms without.
    tunnels.behave({ delayMs: 60_000 });
    const silent = await measure();
    tunnels.behave({});
    return [
      {
        name: 'Start of a server while the tunnel service is silent',
        value: silent,
        unit: 'ms',
        yardstick: 'while it answers',
        yardstickValue: answered,
        limit: answered * 1.25 + 100,
      },
    ];
  } finally {
    await user.leave();
    await world.stop();
  }
}
