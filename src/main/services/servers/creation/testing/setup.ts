/*
 * Prepares everything that a test of creations needs: a temporary folder, simulated services, a
 * stubbed home and a host whose modules are loaded afresh. The order matters, because the
 * environment, the transport and the user data argument must be in place before the host modules
 * are imported. The returned object joins the host with helpers that build requests, wait for
 * progress, look for leftovers and run `creator.ts` in a process of its own. Call `leave` at the
 * end, since it stops the processes and deletes the folder.
 */
import { spawn } from 'node:child_process';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { BuildOptions } from 'esbuild';
import { vi } from 'vitest';
import { stubHome } from '#node/testing/machine';
import type { CompactWizardRequest, CreationNews } from '#shared/types/contract/servers/creation';
import type { WizardConfig } from '#shared/types/wizard-config';
import { startStandIns } from '../../../../../../sandbox/services-file';
import type { StandIn } from '../../../../../../sandbox/stand-in';
import { bedrock } from '../../../../../../sandbox/stand-ins/bedrock';
import { connectivity } from '../../../../../../sandbox/stand-ins/connectivity';
import { javaVendor } from '../../../../../../sandbox/stand-ins/java-vendor';
import { fabric, forge, neoForge, quilt } from '../../../../../../sandbox/stand-ins/loaders';
import { minecraft } from '../../../../../../sandbox/stand-ins/minecraft';
import { modrinth } from '../../../../../../sandbox/stand-ins/modrinth';
import { paper } from '../../../../../../sandbox/stand-ins/paper';
import { stun } from '../../../../../../sandbox/stand-ins/stun';
import { webApi } from '../../../../../../sandbox/stand-ins/web-api';

/** The processes that use a folder. */
export const processesOf = (folder: string): string[] =>
  readdirSync('/proc').filter((pid) => {
    // Reading fails for entries of `/proc` that are not processes, such as `meminfo`, and the
    // working folder of another user's process may not be readable. Both count as not using the
    // folder.
    try {
      // The folder counts wherever it stands in the command line, also inside an argument such as
      // `--user-data=…`.
      const commandLine = readFileSync(`/proc/${pid}/cmdline`, 'utf8');
      return commandLine.includes(folder) || readlinkSync(`/proc/${pid}/cwd`).startsWith(folder);
    } catch {
      return false; // no process, or one that has ended
    }
  });

/** Builds the program that creates a server in another process, and returns its path. */
async function buildCreator(): Promise<string> {
  // Loaded only here, so tests that stay in one process do not load the bundler.
  const { build } = await import('esbuild');
  // This path and the one of the program are relative to the working folder, so the tests must run
  // from the root of the project.
  const scripts = pathToFileURL('scripts/build.mjs').href;
  const { nodeBuild } = (await import(scripts)) as { nodeBuild: BuildOptions };
  // The process finds the built control service beside this folder.
  const program = resolve('dist', 'test-hosts', `${process.pid}.mjs`);
  const entryPoints = [join(import.meta.dirname, 'creator.ts')];
  // The id of this process in the file name keeps test processes that run at the same time from
  // overwriting each other's program.
  await build({ ...nodeBuild, entryPoints, outfile: program, sourcemap: false });
  return program;
}

/** Sets up a host with temporary folders, simulated outside services, real control services and a simulated game. */
export async function setUpCreations(...further: readonly StandIn[]) {
  // Links are resolved because `processesOf` compares this path with the working folders in
  // `/proc`, which are given without links. Behind a linked temporary folder, it would otherwise
  // miss processes.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-creations-')));
  const userData = join(folder, 'user-data');
  const outside = {
    minecraft: minecraft(),
    bedrock: bedrock(),
    paper: paper(),
    fabric: fabric(),
    quilt: quilt(),
    forge: forge(),
    neoForge: neoForge(),
    modrinth: modrinth(),
    curseForge: webApi(),
    java: await javaVendor(),
  };
  const standIns = [...Object.values(outside), ...further, connectivity(), stun('203.0.113.9')];
  const stopStandIns = await startStandIns(...standIns);
  stubHome(join(folder, 'home'));
  vi.stubEnv('SANDBOX_HOSTS', outside.java.environment().SANDBOX_HOSTS);
  await import(pathToFileURL('sandbox/https-transport.mjs').href);
  // `unfinished-folders.ts` builds the path of its list while it loads, so the argument has to be
  // there before the imports below.
  process.argv.push(`--user-data=${userData}`);
  // Forgets modules that were loaded earlier. The imports below then share one new set of
  // instances, so `list` or `runtime` shows a test the same state that the handlers use.
  vi.resetModules();
  const { openHost } = await import('./host');
  const runtime = { ...(await import('../../live')), ...(await import('../../running')) };
  const services = await import('../../control-service');
  const list = await import('../../list');
  const creation = await import('..');
  const properties = await import('../../properties');
  const { errorRingBufferService } = await import('../../../app/failures');

  const host = openHost();
  let creator: Promise<string> | undefined;
  const place = (...path: readonly string[]) => join(folder, ...path);
  return {
    ...host,
    ...{ folder, outside, runtime, services, list, creation, properties, place },
    /** The progress messages of a creation. */
    updatesOf: (id: string) => host.updates().filter(({ serverId }) => serverId === id),
    /** Waits for a matching progress message. */
    told: (id: string, news: Partial<CreationNews>) =>
      host.page.until(() => {
        // Only the newest message of all creations is compared. Before the first message, this is
        // an empty object, which matches no id. Values are compared with `===`, so an equal copy
        // of an object does not match.
        const update: Readonly<Record<string, unknown>> = { ...host.updates().at(-1) };
        return Object.entries({ serverId: id, ...news }).every(([name, value]) => update[name] === value);
      }),
    // `config` is spread last and wins over the defaults, even with `undefined`: the Bedrock test
    // removes the Minecraft version that way.
    request: (serverId: string, config: Partial<WizardConfig> = {}): CompactWizardRequest => ({
      serverId,
      config: {
        serverType: 'vanilla',
        serverName: serverId,
        serverDirectory: place('servers', serverId),
        selectedMinecraftVersion: '1.21.1',
        ram: 512,
        javaPath: 'java',
        ...config,
      },
    }),
    filedFailures: () => JSON.stringify(errorRingBufferService.getRecentErrors()),
    /** All traces of a server, to check that a failed creation leaves none. */
    async traces(serverId: string): Promise<readonly string[]> {
      // Looks in the default place of `request`, so a server that was given another
      // `serverDirectory` is not found here.
      const serverPath = place('servers', serverId);
      const noted = join(userData, 'unfinished-server-directories.json');
      const traces = {
        folder: existsSync(serverPath),
        record: (await list.getServerRecord(serverId)) !== undefined,
        note: existsSync(noted) && readFileSync(noted, 'utf8').includes(serverPath),
        process: processesOf(serverPath).length > 0,
      };
      // The names keep the order of the object above, so a test can compare the whole array, for
      // example with `['folder', 'note', 'process']`.
      return Object.entries(traces).flatMap(([name, isThere]) => (isThere ? [name] : []));
    },
    /** Creates a server in another host process, or does another task of `creator.ts`. */
    async createElsewhere(request: CompactWizardRequest, { task = '', itsUserData = userData } = {}) {
      // Keeps the promise, not the path, so calls at the same time share one build.
      creator ??= buildCreator();
      // `creator.ts` reads its last two arguments, so the task and the request must stay at the
      // end, in this order.
      const args = [`--user-data=${itsUserData}`, task, JSON.stringify(request)];
      return spawn(process.execPath, [await creator, ...args]);
    },
    // Servers and control services stop first, while the simulated services can still answer them.
    // The failures are flushed before their folder disappears. Deleting is retried, because files
    // of processes that have just ended can be busy for a moment.
    async leave(): Promise<void> {
      await runtime.stopAllServers();
      await services.stopAllMcServers();
      await errorRingBufferService.flush();
      await stopStandIns();
      if (creator) rmSync(await creator, { force: true });
      rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    },
  };
}
