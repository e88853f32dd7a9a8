import { type ChildProcess, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { ClientLaunchOptions, ClientLaunchResult } from '#shared/types/contract/game/launch';
import type { RequiredModRow } from '#shared/types/server-record';
import { LauncherScript } from '../../../sandbox/game-launcher';
import { startStandIns } from '../../../sandbox/services-file';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { microsoft, PLAYERS, type Player } from '../../../sandbox/stand-ins/microsoft';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../sandbox/zip';
import { buildHost } from './testing/host';
import type { LaunchRequest, Trouble } from './testing/launch-process';

vi.setConfig({ testTimeout: 300_000, hookTimeout: 120_000 });

const [mara] = PLAYERS;
if (!mara) throw new Error('The stand-in has no players');
const [accounts, catalogue] = [microsoft(), modrinth()];
const built = mkdtempSync(join(tmpdir(), 'vezorivarive-interruptions-'));
let program: string;
beforeAll(() => startStandIns(accounts, catalogue, webApi(), connectivity()));
beforeAll(async () => {
  program = await buildHost(built, 'launch-process');
});
afterAll(() => rmSync(built, { recursive: true, force: true }));

/** A player's computer, whose host can end at any moment. */
class Computer {
  /**
   * User data, game folders and the launcher's files lie below this folder, so cases that run at
   * the same time do not touch each other's files.
   */
  readonly home = mkdtempSync(join(tmpdir(), 'vezorivarive-player-'));
  /**
   * Empty before the first launch and after an exit noticed by #ask; launch() then starts a new
   * host on the same home.
   */
  #host: ChildProcess | undefined;

  constructor() {
    const java = join(this.home, 'user-data/java/jdk-21/bin/java');
    mkdirSync(dirname(java), { recursive: true });
    writeFileSync(java, '');
  }

  folderOf(serverId: string): string {
    return join(this.home, 'VezorIvarive', `${serverId}-client-instance`);
  }

  /**
   * Sends one request and waits for a message or the exit of the host, whichever comes first. An
   * exit yields an empty list, so `message` and the result are undefined. Requests must not
   * overlap, because the next message is taken as the answer, whatever it belongs to.
   */
  async #ask(request: LaunchRequest): Promise<ClientLaunchResult | undefined> {
    const host = this.#host;
    if (!host) throw new Error('There is no host');
    const answered = new AbortController();
    const { signal } = answered;
    // Listens before the request is sent, so that an exit caused by the request cannot be missed.
    const ended = once(host, 'exit', { signal }).then(() => {
      this.#host = undefined;
      return [];
    });
    // Once an answer has arrived, the abort below rejects this promise, which is expected and no
    // error.
    ended.catch(() => {});
    host.send(request);
    const [message] = await Promise.race([once(host, 'message', { signal }), ended]);
    // Removes the listener that is still waiting. A host answers many requests, and each would
    // otherwise leave an exit listener behind.
    answered.abort();
    return (message as { readonly answer?: ClientLaunchResult } | undefined)?.answer;
  }

  /** Returns nothing if the host has ended. */
  async launch(options: ClientLaunchOptions, trouble?: Trouble): Promise<ClientLaunchResult | undefined> {
    if (!this.#host) {
      const launcher = new LauncherScript(this.home);
      launcher.order({ exitCode: 0 });
      this.#host = spawn(process.execPath, [program, `--user-data=${join(this.home, 'user-data')}`], {
        stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
        env: { ...process.env, ...launcher.environment, HOME: this.home, USERPROFILE: this.home },
      });
      // A new host first gets a refresh token for the player. Its reply is awaited, or it could be
      // mistaken for the answer to the launch.
      await this.#ask({ refreshToken: accounts.issue(mara as Player) });
    }
    return this.#ask({ options, trouble });
  }

  async leave(): Promise<void> {
    const host = this.#host;
    if (host) {
      // The exit is awaited before the folder is deleted, because a living process may still write
      // to it or hold files open. The retries cover systems that release files late.
      host.kill();
      await once(host, 'exit');
    }
    rmSync(this.home, { recursive: true, force: true, maxRetries: 20 });
  }
}

const PACK: RequiredModRow = { type: 'modpack', source: 'custom', id: '', name: 'Lamps', fileName: '' };
const mod = (id: string, name: string, fileName: string, modVersion: string) => ({
  type: 'mod',
  source: 'modrinth',
  id,
  name,
  fileName,
  modVersion,
});
/**
 * The key is the pack version. Each version requires a different mod, so an update has to remove
 * one file and add another.
 */
const MODS = {
  1: mod('GearsMod', 'Gears', 'gears-1.0.0.jar', 'GearsModV1'),
  2: mod('Lantern1', 'Lantern Lights', 'lantern-lights-2.1.0.jar', 'LanternB'),
  3: mod('AxlesMod', 'Axles', 'axles-1.0.0.jar', 'AxlesModV1'),
} as const;
type Version = keyof typeof MODS;

/** Puts a version of the server's pack into the game folder, and returns the options for joining. */
async function publish(folder: string, serverId: string, version: Version): Promise<ClientLaunchOptions> {
  // The listed file has the same bytes in each version and only its path changes. Hash and size
  // are computed from the fetched bytes, so they match the download.
  const address = `${catalogue.url}/v2/version/LanternB`;
  const content = Buffer.from(await (await fetch(address)).arrayBuffer());
  const listed = {
    path: `mods/listed-${version}.jar`,
    downloads: [address],
    hashes: { sha1: createHash('sha1').update(content).digest('hex') },
    fileSize: content.length,
  };
  // Version 2 brings `only-2.toml` and no `only-1.toml`, so remains of an older version show up in
  // the comparison. `light.toml` is in each version and is also edited by the player.
  const pack = await zipOf({
    'modrinth.index.json': JSON.stringify({ name: 'Lamps', files: [listed] }),
    [`overrides/mods/lamps-${version}.jar`]: await zipOf({ 'a.txt': `${version}` }),
    'overrides/config/lamps.toml': `version = ${version}`,
    'overrides/config/light.toml': `version = ${version}`,
    [`overrides/config/only-${version}.toml`]: '',
  });
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'Lamps.mrpack'), pack);
  const server = { serverId, serverName: 'Cove', mcVersion: '1.21.1', loader: 'fabric' } as const;
  return { ...server, requiredMods: [PACK, MODS[version]] };
}

/** The content of all files, without the times in records. */
function contentOf(folder: string): Readonly<Record<string, string>> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const paths = files.map((entry) => join(entry.parentPath, entry.name)).sort();
  // Latin-1 turns each byte into one character, so jars can be compared like text. A number such
  // as 1700000000000.25 becomes "time", since two launches never share such values.
  const textOf = (path: string) => readFileSync(path, 'latin1').replace(/\b\d{13}(?:\.\d+)?/g, 'time');
  return Object.fromEntries(paths.map((path) => [path.slice(folder.length), textOf(path)]));
}

/**
 * Written after the first launch, so `light.toml` replaces the pack's file as a player's edit
 * would. `narrator:1` is there to be changed to 0 by the next launch.
 */
const OWN_FILES = {
  'options.txt': 'fov:1.0\nnarrator:1\n',
  'config/light.toml': 'bright',
  'mods/mine.jar': 'mine',
  'saves/World/level.dat': 'world',
};

const { launchGame } = await import('./launch-game');
/**
 * Step names come from the workflow itself, so a new step is tested without a change here. The
 * last two points are not step names but moments within the work.
 */
const POINTS = [...launchGame.map(({ name }) => name), 'a downloaded file', 'a placed mod'];

// The last value is the version published for the second attempt: 2 repeats the interrupted
// update, 3 replaces it by a newer one.
it.concurrent.each<[string, Trouble['kind'], Version]>([
  ['a failure, "Try Again"', 'failure', 2],
  ['a cancellation, a new try after an update', 'cancellation', 3],
  ['the end of the host, a new try after an update', 'end', 3],
])('after %s at any point leads to the same game folder as without it', async (_, kind, next) => {
  const computer = new Computer();
  try {
    const first = computer.folderOf('first');
    expect(await computer.launch(await publish(first, 'first', 1))).toEqual({ success: true });
    for (const [path, text] of Object.entries(OWN_FILES)) {
      mkdirSync(dirname(join(first, path)), { recursive: true });
      writeFileSync(join(first, path), text);
    }
    const copy = (serverId: string) => {
      cpSync(first, computer.folderOf(serverId), { recursive: true, preserveTimestamps: true });
      return computer.folderOf(serverId);
    };
    const expected = copy('expected');
    // Goes from version 1 straight to the last one, without the interrupted attempt in between.
    await computer.launch(await publish(expected, 'expected', next));

    for (const [index, point] of POINTS.entries()) {
      const serverId = `case-${index}`;
      const folder = copy(serverId);
      const answer = await computer.launch(await publish(folder, serverId, 2), { point, kind });
      // A step without `onFailure` may fail without stopping the launch: "disable narrator" gives
      // true, "prepare mods" gives false. The two extra points match no step, so a failure there
      // must fail the launch.
      const isOptional = launchGame.some(({ name, onFailure }) => name === point && !onFailure);
      if (kind === 'end') expect(answer, point).toBeUndefined();
      else if (kind === 'cancellation') expect(answer, point).toEqual({ success: false, cancelled: true });
      else expect(answer, point).toMatchObject({ success: isOptional });

      expect(await computer.launch(await publish(folder, serverId, next)), point).toEqual({
        success: true,
      });
      expect(contentOf(folder), point).toEqual(contentOf(expected));
      // The sign-in file lies beside the game folders, so the comparison above does not cover it.
      expect(existsSync(join(computer.home, 'VezorIvarive/portablemc_msa.json')), point).toBe(false);
    }
    // Checks the example itself, because two folders that are wrong in the same way would also be
    // equal.
    const { fileName } = MODS[next];
    const mods = [fileName, `lamps-${next}.jar`, `listed-${next}.jar`, 'mine.jar'];
    expect(readdirSync(join(expected, 'mods')).sort()).toEqual(mods.sort());
    expect(contentOf(expected)).toMatchObject({
      '/config/light.toml': 'bright',
      '/mods/mine.jar': 'mine',
      '/options.txt': 'fov:1.0\nnarrator:0\n',
      '/saves/World/level.dat': 'world',
    });
  } finally {
    await computer.leave();
  }
});
