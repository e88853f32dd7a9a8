import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { LauncherScript } from '../sandbox/game-launcher';
import { microsoft, PLAYERS } from '../sandbox/stand-ins/microsoft';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import type { ClientLaunchOptions } from '../src/shared/types/contract/game/launch';
import { TestUser } from '../tests/application';
import { OutsideWorld } from '../tests/outside-world';
import { type Figure, median } from './figure';

const MODS = 200;
const RUNS = 7;
const OWNER = 'mara@example.org';

/** Adds a public server to the backend, which is asked whether the player may join. */
async function addServer(cloud: HostedBackend): Promise<string> {
  // The account comes first, since the new row names its user as the owner.
  await cloud.accounts.open(OWNER);
  const [row] = await cloud.query<{ id: string }>(
    `insert into servers (owner, server_name, visibility) values ($1, 'Bay', 'public') returning id`,
    [userIdOf(OWNER)],
  );
  return row?.id ?? '';
}

/** Measures the time from the click to the launcher, and the part of it that the mods take. */
function press(options: ClientLaunchOptions) {
  // This function runs inside the page, so it can use only its argument and what the window
  // offers.
  const { ipc } = window.hostBridge;
  const times: Record<string, number> = {};
  const stop = ipc.on('client-launch-log', ({ phrase }) => {
    // Keeps the time at which each phrase was last logged, by its code.
    if (phrase) times[phrase.code] = performance.now();
  });
  const begun = performance.now();
  return ipc.invoke('launch-client', options).then(async (answer) => {
    // Taken before the cancellation, which is not part of the launch.
    const launch = performance.now() - begun;
    stop();
    // Ends the launch, so that the next press can start from the same state.
    await ipc.invoke('client-launch-cancel');
    // If one of the two phrases never came, the difference is NaN and not a believable number.
    const { syncingClientMods = Number.NaN, clientModsReady = Number.NaN } = times;
    return { answer, launch, mods: clientModsReady - syncingClientMods };
  });
}

/** The time of a script that only sends the necessary requests. */
async function pressAlone(backend: string, program: string): Promise<number> {
  const begun = performance.now();
  const headers = { apikey: 'sandbox' };
  const ask = (table: string) => fetch(`${backend}/rest/v1/${table}?limit=1`, { headers });
  // The three requests run side by side, so they cost about as much as the slowest of them.
  await Promise.all(['server_banlist', 'servers', 'server_whitelist'].map(ask));
  // Being detached, the launcher leads a process group of its own. The negative number below
  // therefore ends it together with the processes it started.
  const launcher = spawn(program, ['start'], { stdio: 'ignore', detached: true });
  await once(launcher, 'spawn');
  // The clock stops once the process exists, before it is killed.
  const took = performance.now() - begun;
  process.kill(-(launcher.pid ?? 0), 'SIGKILL');
  return took;
}

/**
 * The least work that can tell whether the files are there: one listing of the folder and one stat
 * for each entry.
 */
async function lookAlone(folder: string): Promise<number> {
  const begun = performance.now();
  await Promise.all(readdirSync(folder).map((name) => stat(join(folder, name))));
  return performance.now() - begun;
}

export async function benchPlay(): Promise<readonly Figure[]> {
  const user = new TestUser();
  const [cloud, accounts] = [new HostedBackend(), microsoft()];
  // Chooses the player who signs in. It must be set before the sign-in below.
  accounts.settings.clicks = PLAYERS[0];
  const world = await OutsideWorld.start(user, [cloud, accounts, modrinth()]);
  const launcher = new LauncherScript(user.home);
  try {
    const { page } = await user.open({ env: { ...world.env, ...launcher.environment } });
    await page.getByRole('heading').first().waitFor();
    // The player has to be signed in before the first press.
    await page.evaluate(() => window.hostBridge.ipc.invoke('mc-auth-new'));
    // All mods share one project but differ in file and version: index 0 is almanac-1.1.jar with
    // version Alm00001, and index 199 is almanac-1.200.jar with Alm00200.
    const options: ClientLaunchOptions = {
      serverId: await addServer(cloud),
      serverName: 'Bay',
      serverAddress: 'bay.example.org',
      mcVersion: '1.21.1',
      loader: 'fabric',
      requiredMods: Array.from({ length: MODS }, (_, index) => ({
        type: 'mod',
        source: 'modrinth',
        id: 'Almanac1',
        name: `Almanac ${index + 1}`,
        fileName: `almanac-1.${index + 1}.jar`,
        modVersion: `Alm${String(index + 1).padStart(5, '0')}`,
      })),
    };
    // Downloads the mods, so that the measured launches find them in place. It must succeed, or
    // the later times would mean nothing.
    const first = await page.evaluate(press, options);
    if (!first.answer.success) throw new Error(`The game did not start: ${JSON.stringify(first.answer)}`);
    // The bare look reads the mods folder of this instance, which the first launch has filled.
    const instance = join(user.home, 'VezorIvarive', `${options.serverId}-client-instance`);
    const program = launcher.environment.VEZORIVARIVE_GAME_LAUNCHER;
    const taken = { launch: [], mods: [], alone: [], look: [] } as Record<string, number[]>;
    for (let run = 0; run < RUNS; run++) {
      const { launch, mods } = await page.evaluate(press, options);
      taken.launch?.push(launch);
      taken.mods?.push(mods);
      taken.alone?.push(await pressAlone(cloud.url, program));
      taken.look?.push(await lookAlone(join(instance, 'mods')));
    }
    const middle = (name: string) => median(taken[name] ?? []);
    return [
      {
        name: `From the press on Join to the launcher, with ${MODS} mods in place`,
        value: middle('launch'),
        unit: 'ms',
        yardstick: 'the same questions to the backend and a launcher, by a bare script',
        yardstickValue: middle('alone'),
        limit: 500,
      },
      {
        name: `Checking ${MODS} mods of a server that are in place`,
        value: middle('mods'),
        unit: 'ms',
        yardstick: 'a bare look at the files',
        yardstickValue: middle('look'),
        limit: 200,
      },
    ];
  } finally {
    // The application leaves before the services that it talks to are stopped.
    await user.leave();
    await world.stop();
  }
}
