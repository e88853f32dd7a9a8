/*
 * Kills a host process at a chosen file change while it installs, updates or removes a mod, then
 * starts a second host on the same folder and checks that jars and listed mods agree. The hooks
 * start the catalogue, bundle the host program and prepare one folder with an installed mod, from
 * which the updates and removals start. Every cut works in its own copy of that folder, so the
 * cuts of one case can run at the same time.
 */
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
import { preload } from '../../../../../sandbox/preload';
import { startStandIns } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { processesOf } from '../../servers/creation/testing/setup';

// One case runs up to six hosts, two for each of three moments, and a hook may bundle a program or
// wait for a whole installation.
vi.setConfig({ testTimeout: 300_000, hookTimeout: 60_000 });

/**
 * The temporary folder can lie behind a symbolic link, as on macOS. With the real path, paths
 * built here equal those that a process resolves itself.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-mods-cut-')));
const catalogue = modrinth();
// The process finds the built control service beside this folder.
const program = resolve('dist', 'test-hosts', `mods-${process.pid}.mjs`);

beforeAll(() => startStandIns(catalogue, connectivity()));
beforeAll(async () => {
  const { nodeBuild } = (await import(pathToFileURL('scripts/build.mjs').href)) as {
    nodeBuild: BuildOptions;
  };
  const entryPoints = [join(import.meta.dirname, 'testing', 'changer.ts')];
  await build({ ...nodeBuild, entryPoints, outfile: program, sourcemap: false });
});
afterAll(() => {
  rmSync(program, { force: true });
  // A killed process may release its files slightly later, above all on Windows, so the deletion
  // is retried.
  rmSync(root, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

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

/**
 * Runs a host on a folder with a server. Returns the listed mods before and after its service has checked the folder.
 */
async function runHost(folder: string, change: object, env: NodeJS.ProcessEnv = {}) {
  const serverPath = join(folder, 'server');
  const userData = join(folder, 'user-data');
  const host = spawn(
    process.execPath,
    [program, `--user-data=${userData}`, JSON.stringify({ serverId: 's', ...change })],
    {
      env: { ...process.env, ...env },
      stdio: ['ignore', 'pipe', 'ignore'],
    },
  );
  let output = '';
  host.stdout.on('data', (text) => {
    output += text;
  });
  // Waits for "close" and not "exit", because only then has stdout ended and the output is
  // complete. The exit code is not checked, as a killed host is an expected result.
  await once(host, 'close');
  // Also kills the control service, which would continue on its own.
  for (const pid of processesOf(serverPath)) {
    try {
      process.kill(Number(pid), 'SIGKILL');
    } catch {} // it has just ended
  }
  // Warnings such as "[Mods] ..." also start with a bracket, but console.warn writes to stderr,
  // which is ignored above, so they do not reach JSON.parse.
  const lists = output.split('\n').filter((line) => line.startsWith('['));
  return lists.map((line) => JSON.parse(line) as string[]);
}

/**
 * Returns every entry of the folder, not just jars, so a partial file left there also fails the
 * comparison with the expected names.
 */
function jarsIn(folder: string): readonly string[] {
  const mods = join(folder, 'server', 'mods');
  return existsSync(mods) ? readdirSync(mods) : [];
}

type Rows = readonly Record<string, unknown>[];
const listIn = (folder: string) => join(folder, 'user-data', 'servers.json');
const serversIn = (folder: string): Rows => JSON.parse(readFileSync(listIn(folder), 'utf8'));

/** Copies the folders that an interrupted host has left. */
function copyOf(origin: string | undefined, name: string): string {
  const folder = join(root, name);
  const serverPath = join(folder, 'server');
  if (origin) cpSync(join(origin, 'server'), serverPath, { recursive: true });
  else mkdirSync(serverPath, { recursive: true });
  // Keeps the other fields of the interrupted record, such as pending deletions, which the next
  // host has to complete.
  const [server] = origin
    ? serversIn(origin)
    : [{ id: 's', name: 's', serverType: 'fabric', version: '1.20.1' }];
  mkdirSync(join(folder, 'user-data'));
  // The copied record must point to its own folder. With the old path, all copies would change the
  // origin.
  writeFileSync(listIn(folder), JSON.stringify([{ ...server, serverPath }]));
  return folder;
}

const changesIn = (...places: readonly string[]) => ({ KILL_IN: JSON.stringify(places) });
const inServer = (folder: string) =>
  changesIn(...['mods', '.vezorivarive'].map((place) => join(folder, 'server', place)));

/** The process to kill, and the files before whose change to kill it. */
const KILLS: Readonly<Record<string, (folder: string) => NodeJS.ProcessEnv>> = {
  'its control service': inServer,
  'the whole computer': (folder) => ({ ...inServer(folder), KILL_HOST_TOO: '1' }),
  'the application': (folder) => changesIn(listIn(folder)),
};

const INSTALLED = ['LanternA.jar'];
const UPDATED = ['LanternB.jar'];
/**
 * The changes are functions because this table is evaluated before the hooks run. The catalogue's
 * address is thus read when a test calls them, after the catalogue has started.
 */
const install = { what: 'a first installation', change: () => ({ install: lantern('LanternA') }) };
const update = { what: 'an update', change: () => ({ install: lantern('LanternB') }) };
const removal = { what: 'a removal', change: () => ({ remove: 'Lantern1' }) };

/**
 * The moments at which a process is killed, with the expected result. Each leaves a different state: the change is
 * recorded, the jar is installed or deleted, and the replaced jar is deleted.
 */
const CASES = [
  { ...install, killed: 'the whole computer', before: [], ends: { 12: [], 13: INSTALLED } },
  {
    ...update,
    killed: 'the whole computer',
    before: INSTALLED,
    ends: { 10: INSTALLED, 11: UPDATED, 12: UPDATED },
  },
  { ...update, killed: 'its control service', before: INSTALLED, ends: { 10: INSTALLED, 11: UPDATED } },
  { ...update, killed: 'the application', before: INSTALLED, ends: { 4: INSTALLED, 5: UPDATED } },
  { ...removal, killed: 'the whole computer', before: INSTALLED, ends: { 4: [], 5: [] } },
  { ...removal, killed: 'the application', before: INSTALLED, ends: { 3: INSTALLED, 4: [], 5: [] } },
];

let withLantern: string | undefined;
// Needs the running catalogue and the bundled program, so it must stay after the hooks above. A
// failed installation shows up later, when a case compares the jars with its "before".
beforeAll(async () => {
  const folder = copyOf(undefined, 'with a lantern');
  await runHost(folder, { install: lantern('LanternA') });
  withLantern = folder;
});

test.each(CASES)('$what leaves one listed build when $killed is killed', async (given) => {
  const { what, killed, change, before, ends } = given;
  const cut = async (at: string) => {
    const folder = copyOf(before.length > 0 ? withLantern : undefined, `${what} ${killed} ${at}`);
    expect(jarsIn(folder)).toEqual(before);
    // Node processes that inherit NODE_OPTIONS load the module too, so it can also reach the
    // control service that the host starts.
    const env = {
      NODE_OPTIONS: preload(pathToFileURL('mc_server/src/content/testing/kill-at-change.mjs')),
      KILL_AT_CHANGE: at,
      ...KILLS[killed]?.(folder),
    };
    await runHost(folder, change(), env);
    // This host gets no change to make and no kill settings, so it shows what a normal start makes
    // of the leftovers.
    const lists = await runHost(folder, {});
    // An installed jar must never count as a file of the user.
    expect(lists, `before change ${at}`).toHaveLength(2);
    for (const list of lists) expect([[], ['modrinth Lantern1']]).toContainEqual(list);
    const jars = jarsIn(folder);
    // The reverse is not required: an entry may lack its jar, because a catalogue entry stays
    // listed until the next start downloads the file.
    if (jars.length > 0) expect(lists[1]).toHaveLength(1);
    return [at, jars];
  };
  // Collects all moments in one object, so a failure shows them together. For the update with the
  // control service killed, the result must be LanternA.jar at 10 and LanternB.jar at 11.
  expect(Object.fromEntries(await Promise.all(Object.keys(ends).map(cut)))).toEqual(ends);
});
