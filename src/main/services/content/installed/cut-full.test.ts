import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { BuildOptions } from 'esbuild';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { writeServicesFile } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { processesOf } from '../../servers/creation/testing/stage';

// One case runs up to 49 hosts: one for the origin, then two for each of the 24 kill points.
vi.setConfig({ testTimeout: 900_000, hookTimeout: 60_000 });

const root = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-mods-full-')));
const [catalogue, probes] = [modrinth(), connectivity()];
const servicesFile = join(root, 'services.json');
// There, it finds the control service where the application does.
const program = resolve('dist', 'test-hosts', `modsfull-${process.pid}.mjs`);

beforeAll(async () => {
  await Promise.all([catalogue.start(), probes.start()]);
  writeServicesFile([catalogue, probes], servicesFile);
  // The path is resolved from the working directory, so the tests must run from the root of the
  // repository.
  const { nodeBuild } = (await import(pathToFileURL('scripts/build.mjs').href)) as {
    nodeBuild: BuildOptions;
  };
  const entryPoints = [join(import.meta.dirname, 'testing', 'changer.ts')];
  await build({ ...nodeBuild, entryPoints, outfile: program, sourcemap: false });
});
afterAll(async () => {
  await Promise.all([catalogue.stop(), probes.stop()]);
  // The program lies under dist, outside the temporary root, and so needs its own removal.
  rmSync(program, { force: true });
  rmSync(root, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

const LAST_CHANGE = 24;

/**
 * A function, because the address of the catalogue is read at the call, after beforeAll has
 * started it.
 */
const lantern = (versionId: 'LanternA' | 'LanternB') => ({
  source: 'modrinth',
  projectId: 'Lantern1',
  versionId,
  name: 'Lantern',
  slug: 'lantern',
  fileName: `${versionId}.jar`,
  url: `${catalogue.url}/data/Lantern1/versions/${versionId}/${versionId}.jar`,
  gameVersion: '1.20.1',
  gameVersions: ['1.20.1'],
  loader: 'fabric',
});

/** Runs a host on a folder with a server. Answers the mods that it lists before and after its service has looked. */
async function runHost(folder: string, change: object, env: NodeJS.ProcessEnv = {}) {
  const serverPath = join(folder, 'server');
  const userData = join(folder, 'user-data');
  const host = spawn(
    process.execPath,
    [program, `--user-data=${userData}`, JSON.stringify({ serverId: 's', ...change })],
    {
      env: { ...process.env, VEZORIVARIVE_SERVICES: servicesFile, ...env },
      stdio: ['ignore', 'pipe', 'ignore'],
    },
  );
  let output = '';
  host.stdout.on('data', (text) => {
    output += text;
  });
  // Unlike "exit", "close" also waits for the end of stdout, so the output is complete here.
  await once(host, 'close');
  // Its service would go on alone.
  for (const pid of processesOf(serverPath)) process.kill(Number(pid), 'SIGKILL');
  // Lists are the output lines that start with a bracket; other lines are ignored.
  const lists = output.split('\n').filter((line) => line.startsWith('['));
  return { isCut: host.signalCode === 'SIGKILL', lists: lists.map((line) => JSON.parse(line) as string[]) };
}

function jarsIn(folder: string): readonly string[] {
  const mods = join(folder, 'server', 'mods');
  return existsSync(mods) ? readdirSync(mods) : [];
}

type Rows = readonly Record<string, unknown>[];
const listIn = (folder: string) => join(folder, 'user-data', 'servers.json');
const serversIn = (folder: string): Rows => JSON.parse(readFileSync(listIn(folder), 'utf8'));

/** A host's folders with one server, as another one has left them. */
function copyOf(origin: string | undefined, name: string): string {
  // Each name may be used only once, because creating an existing user-data folder below throws.
  const folder = join(root, name);
  const serverPath = join(folder, 'server');
  if (origin) cpSync(join(origin, 'server'), serverPath, { recursive: true });
  else mkdirSync(serverPath, { recursive: true });
  const [server] = origin
    ? serversIn(origin)
    : [{ id: 's', name: 's', serverType: 'fabric', version: '1.20.1' }];
  mkdirSync(join(folder, 'user-data'));
  // The copied record still has the path of its origin, so it is replaced; otherwise the host
  // would change the origin's server.
  writeFileSync(listIn(folder), JSON.stringify([{ ...server, serverPath }]));
  return folder;
}

const KILLS = {
  'the control service': (folder: string) => ({ KILL_IN: inServer(folder) }),
  'the whole computer, by its service,': (folder: string) => ({
    KILL_IN: inServer(folder),
    KILL_HOST_TOO: '1',
  }),
  'the application': (folder: string) => ({ KILL_IN: JSON.stringify([listIn(folder)]) }),
};
/**
 * Used in KILLS above its own declaration, which works because those functions are first called
 * when a test runs.
 */
const inServer = (folder: string) =>
  JSON.stringify(['mods', '.vezorivarive'].map((place) => join(folder, 'server', place)));

/** What is there first, what is done then, and how many jars there may be after a kill. */
const WORK = {
  'a first installation': [false, () => ({ install: lantern('LanternA') }), [0, 1]],
  'an update': [true, () => ({ install: lantern('LanternB') }), [1]],
  'a removal': [true, () => ({ remove: 'Lantern1' }), [0, 1]],
} as const;

const AT_ONCE = 6;
/**
 * Three kinds of work times three kinds of kill give nine cases.
 */
const cases = Object.keys(WORK).flatMap((work) =>
  Object.keys(KILLS).map((killed) => [work, killed] as const),
);

test.each(cases)('%s lists and keeps one build, whenever %s is killed', async (work, killed) => {
  const [isThere, change, counts] = WORK[work as keyof typeof WORK];
  const origin = copyOf(undefined, `${work} ${killed}`);
  if (isThere) {
    await runHost(origin, { install: lantern('LanternA') });
    expect(jarsIn(origin)).toEqual(['LanternA.jar']);
  }
  const cut = async (at: number) => {
    const folder = copyOf(origin, `${work} ${killed} ${at}`);
    const env = {
      NODE_OPTIONS: `--import=${pathToFileURL(resolve('mc_server/src/content/testing/kill-at-change.mjs')).href}`,
      KILL_AT_CHANGE: String(at),
      ...KILLS[killed as keyof typeof KILLS](folder),
    };
    await runHost(folder, change(), env);
    // Read before the second host starts, since that one may change the folder. Only an update can
    // bring LanternB.
    const hasArrived = jarsIn(folder).includes('LanternB.jar');
    const { lists } = await runHost(folder, {});
    const jars = jarsIn(folder);
    const where = `before change ${at}: ${jars}`;
    expect(counts, where).toContain(jars.length);
    if (hasArrived) expect(jars, where).toEqual(['LanternB.jar']);
    // Nothing ever passes for a file of the user's own, and what is there is listed.
    expect(lists, where).toHaveLength(2);
    // A list is either empty or has exactly this one entry, so a duplicate or an entry from
    // another source fails.
    for (const list of lists) expect([[], ['modrinth Lantern1']], where).toContainEqual(list);
    // The first list may still be empty after a kill, but the second must show a jar that is
    // there.
    if (jars.length > 0) expect(lists[1], where).toHaveLength(1);
    return jars.join();
  };
  const found: string[] = [];
  // Runs the kill points in batches of six, starting at 1, 7, 13 and 19, so the last one is 24.
  for (let first = 1; first <= LAST_CHANGE; first += AT_ONCE) {
    found.push(...(await Promise.all(Array.from({ length: AT_ONCE }, (_, index) => cut(first + index)))));
  }
  // Shows the jars left at each kill point, in order, with an empty string where none remained.
  console.log(work, killed, found);
});
