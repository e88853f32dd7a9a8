/*
 * Tests how the folder of a new server is claimed, refused, cleaned up and recovered, with real
 * files in a temporary directory. A test arranges folders with `make` and `begin`, then calls
 * `start`, which writes the data files and loads the modules afresh, as after a restart of the
 * application. The results are read from the disk: `isThere` looks for the `level.dat` that `make`
 * wrote, and `noted` reads the journal of unfinished folders. Two tests replace functions of
 * `node:fs` to imitate a drive that hangs, and put them back when they finish.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  promises as files,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { stubHome } from '#node/testing/machine';
import type { Creation } from './creation-steps';

let folder: string;
beforeEach(() => {
  // The temporary directory can lie behind a symbolic link, as on macOS. The real path keeps the
  // paths built here equal to resolved ones.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-new-folders-')));
  mkdirSync(join(folder, 'home'));
  stubHome(join(folder, 'home'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

const place = (...path: readonly string[]) => join(folder, ...path);
const make = (...path: readonly string[]) => {
  mkdirSync(place(...path), { recursive: true });
  writeFileSync(place(...path, 'level.dat'), 'world');
};
/** Creates a folder as an unfinished creation leaves it. */
const begin = (...path: readonly string[]) => {
  make(...path);
  // With this marker and no process at work there, a folder counts as the rest of an earlier
  // creation even if the journal does not list it.
  writeFileSync(place(...path, '.vezorivarive-work.json'), '{"work":"creation"}');
};
const isThere = (...path: readonly string[]) => existsSync(place(...path, 'level.dat'));
/**
 * Throws while there is no journal file, so a test that expects no entry at all has to check for
 * the file instead.
 */
const noted = () => JSON.parse(readFileSync(place('data', 'unfinished-server-directories.json'), 'utf8'));

/** Starts the application with these files in its data folder. */
async function start(files: Readonly<Record<string, unknown>> = {}) {
  mkdirSync(place('data'), { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    // A string is written unchanged, which lets a test supply damaged JSON.
    writeFileSync(place('data', name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  // Keeps only the first two arguments, so the data folder of an earlier test is dropped. It is
  // set before the imports below, so that modules reading it while they load find the right
  // folder.
  process.argv = [...process.argv.slice(0, 2), `--user-data=${place('data')}`];
  // The folder module keeps state, such as its running deletions and the cleanup of the start.
  // Without the reset, one test would pass that on to the next. Modules that a test imports after
  // `start` are the same instances that the folder module uses.
  vi.resetModules();
  const { registerServerListHandlers } = await import('../list');
  registerServerListHandlers({
    isServerActive: () => false,
    stopExistingServer: async () => ({ success: true }),
    endServiceOfFolder: async () => {},
    finishInterruptedRestore: async () => {},
    startWatchers: async () => {},
    stopWatchersAsync: async () => {},
    syncSettings: async () => {},
  });
  return import('./server-folder');
}

it('deletes unfinished folders at the start, but none that may belong to a server', async () => {
  for (const name of ['begun', 'finished', 'around']) begin(name);
  // The drive with the servers was not mounted when the last creation began.
  for (const name of ['around/server', 'foreign', 'back again']) make(name);
  const servers = [
    { id: 'a', name: 'a', serverPath: place('finished') },
    { id: 'b', name: 'b', serverPath: place('around', 'server') },
  ];
  // Only `begun` may go. `finished` is a listed server and merely loses its marker, `around`
  // contains one, `back again` has no marker, and `gone` does not exist. `foreign` is missing here
  // because no creation noted it. All five entries are settled, so the journal ends up empty.
  const unfinished = ['begun', 'finished', 'around', 'gone', 'back again'].map((name) => place(name));
  const { finishInterruptedFolderWork } = await start({
    'servers.json': servers,
    'unfinished-server-directories.json': unfinished,
  });
  await finishInterruptedFolderWork();
  expect(readdirSync(folder).sort()).toEqual(['around', 'back again', 'data', 'finished', 'foreign', 'home']);
  expect(readdirSync(place('finished'))).toEqual(['level.dat']);
  expect(isThere('around', 'server')).toBe(true);
  expect(noted()).toEqual([]);
});

it('deletes nothing while the server list cannot be read', async () => {
  begin('begun');
  const { finishInterruptedFolderWork } = await start({
    'servers.json': '{ damaged',
    'unfinished-server-directories.json': [place('begun')],
  });
  // The cleanup returns early here and waits for a change of the list. The entry must stay in the
  // journal, or the later run would not know about the folder.
  await finishInterruptedFolderWork();
  expect(isThere('begun')).toBe(true);
  expect(noted()).toEqual([place('begun')]);
});

it('uses a free folder, also after an earlier attempt left files in it', async () => {
  begin('again');
  mkdirSync(place('empty'));
  const { beginServerFolder } = await start({ 'unfinished-server-directories.json': [place('again')] });
  await beginServerFolder(place('again'), []);
  await beginServerFolder(place('empty'), []);
  // Neither this folder nor its parent exists; a missing folder counts as empty.
  await beginServerFolder(place('below', 'new'), []);
  expect(isThere('again')).toBe(false);
  expect(existsSync(place('below', 'new'))).toBe(true);
  expect(noted()).toEqual(['again', 'empty', 'below/new'].map((name) => place(name)));
});

it('recognises an unfinished folder by its marker when the journal is lost and no process uses it', async () => {
  begin('lost');
  // An idle process whose arguments name the folder as those of a control service do. The `--`
  // ends Node's own options, so the rest reaches the script.
  const args = ['-e', 'setInterval(() => {}, 1000)', '--', '--dir', place('lost'), '--port', '0'];
  const service = spawn(process.execPath, args);
  await once(service, 'spawn');
  const { beginServerFolder } = await start();
  await expect(beginServerFolder(place('lost'), [])).rejects.toThrow('exists already and is not empty');
  const ended = once(service, 'exit');
  service.kill();
  // The marker does not count while the process is still listed, so the second attempt has to wait
  // for its exit.
  await ended;
  expect(isThere('lost')).toBe(true);
  await beginServerFolder(place('lost'), []);
  expect(isThere('lost')).toBe(false);

  make('torn');
  writeFileSync(place('torn', '.vezorivarive-work.json'), ''); // a damaged marker, which may belong to an unfinished move
  await expect(beginServerFolder(place('torn'), [])).rejects.toThrow('exists already and is not empty');
});

it.each(['copy', 'move'] as const)('a new server does not take the folder of a running %s', async (work) => {
  const { beginServerFolder } = await start();
  const { folderJournal } = await import('../folders');
  // A copy or move marker is checked before the journal, so even a journal entry does not turn
  // this folder into a leftover that may be deleted.
  await folderJournal.begin(place('busy'), work);
  make('busy');
  await expect(beginServerFolder(place('busy'), [])).rejects.toThrow('exists already and is not empty');
  expect(isThere('busy')).toBe(true);
});

it('does not add another folder to the list that replaced the one of the new server', async () => {
  const { beginServerFolder, checkFolderIsBegun, discardServerFolder } = await start();
  const { addToList } = await import('./creation-steps');
  const { readServerList } = await import('../list');
  await beginServerFolder(place('drive', 'new'), []);
  await checkFolderIsBegun(place('drive', 'new'));
  // Imitates a drive that is mounted over the new folder: the marked folder moves away, and one
  // without a marker appears under the same path.
  renameSync(place('drive'), place('hidden'));
  make('drive', 'new');
  const server = { id: 'new', name: 'new', serverPath: place('drive', 'new') };
  await expect(addToList({ server } as Creation)).rejects.toMatchObject({
    failure: { code: 'newServerFolderReplaced' },
  });
  expect(await readServerList()).toEqual([]);
  // Without a marker the folder is only dropped from the journal, so the files in it must survive.
  await discardServerFolder(place('drive', 'new'));
  expect(isThere('drive', 'new')).toBe(true);
});

it.each([
  ['mine', 'exists already and is not empty'],
  ['servers', 'is the place for all servers'],
  ['', 'is the place for all servers'],
  ['servers/a', 'belongs to another server'],
  ['servers/a/below', 'belongs to another server'],
  ['servers/begun', 'belongs to another server'],
])('refuses to create a server in "%s", which %s', async (path, reason) => {
  // Only `mine` exists on the disk. The other places are refused by their paths alone: `''` is the
  // parent of the default directory, and `servers/begun` is known only from the list of running
  // creations passed below.
  make('mine');
  const { beginServerFolder } = await start({
    'servers.json': [{ id: 'a', name: 'a', serverPath: place('servers', 'a') }],
    'user-preferences.json': { defaultServerDirectory: place('servers') },
  });
  await expect(beginServerFolder(place(path), [place('servers', 'begun')])).rejects.toThrow(reason);
  await expect(beginServerFolder('', [])).rejects.toThrow('needs a folder');
  expect(isThere('mine')).toBe(true);
  // Every refusal comes before the folder is noted, so no journal file may have been written.
  expect(existsSync(place('data', 'unfinished-server-directories.json'))).toBe(false);
});

it('does not create a server behind the mount point of a disconnected drive', async () => {
  const { beginServerFolder } = await start({
    'servers.json': [{ id: 'a', name: 'a', serverPath: place('drive', 'a') }],
  });
  const refused = () =>
    expect(beginServerFolder(place('drive', 'new'), [])).rejects.toMatchObject({
      failure: { code: 'newServerPlaceAway', values: { folder: place('drive') } },
    });
  await refused();
  // An empty folder is what remains of a mount point without its drive, so it must be refused just
  // like a missing one.
  mkdirSync(place('drive'));
  await refused();
  expect(readdirSync(place('drive'))).toEqual([]);
  make('drive', 'a');
  await beginServerFolder(place('drive', 'new'), []);
});

it('does not wait for a drive that never responds or a folder without write access', async () => {
  const { stat } = files;
  // Calls for paths in `away` never settle, like those to a hanging network drive; all others
  // reach the real function.
  files.stat = ((path: string) =>
    path.startsWith(place('away')) ? new Promise(() => {}) : stat(path)) as typeof stat;
  // Passes the replaced function on to modules that import it by name. Restoring it needs the same
  // call, or later tests would keep the stub.
  syncBuiltinESMExports();
  onTestFinished(() => {
    files.stat = stat;
    syncBuiltinESMExports();
  });
  const { beginServerFolder } = await start({
    'servers.json': [{ id: 'a', name: 'a', serverPath: place('away', 'a') }],
  });
  const far = beginServerFolder(place('away', 'new'), []);
  // The expectation is attached before the next wait, so that the rejection is already handled if
  // it arrives meanwhile.
  const silent = expect(far).rejects.toThrow('does not answer');
  await beginServerFolder(place('near'), []);
  await silent;
  const begunAt = performance.now();
  // The new place is compared with all listed folders, so even this call has to resolve the path
  // of the server on the silent drive.
  await beginServerFolder(place('nearer'), []);
  expect(performance.now() - begunAt).toBeLessThan(4500); // an unknown folder would be waited for longer
  await expect(beginServerFolder('/proc/none/new', [])).rejects.toThrow('/proc/none/new is not there');
  expect(noted()).toEqual([place('near'), place('nearer')]);
}, 30_000);

it('gives up on a folder with blocked writes, and deletes it later', async () => {
  const { mkdir } = files;
  let takeWrites = () => {};
  const writes = new Promise<void>((resolve) => {
    takeWrites = resolve;
  });
  // Holds back only the creation of `stuck` itself, so the journal in the data folder can still be
  // written.
  files.mkdir = (async (path: string, options?: object) => {
    if (path === place('stuck')) await writes;
    return mkdir(path, options);
  }) as typeof mkdir;
  syncBuiltinESMExports();
  onTestFinished(() => {
    files.mkdir = mkdir;
    syncBuiltinESMExports();
  });
  const { beginServerFolder } = await start();
  const cancellation = new AbortController();
  const beginning = beginServerFolder(place('stuck'), [], cancellation.signal);
  // The entry shows that the folder is noted and its creation has begun. An earlier abort would
  // end the preparation, with nothing to clean up.
  await vi.waitFor(() => expect(noted()).toEqual([place('stuck')]));
  const cancelledAt = performance.now();
  cancellation.abort();
  await expect(beginning).rejects.toThrow('Aborted');
  // The cancelled call waits at most 1000 ms for the cleanup, which cannot end while the write is
  // blocked.
  expect(performance.now() - cancelledAt).toBeLessThan(2000);

  // Starts while the first cleanup is still pending and has to wait for it. Once the write is
  // released, the late folder is deleted and then created anew, so it holds nothing but the
  // marker.
  const again = beginServerFolder(place('stuck'), []);
  takeWrites();
  await again;
  expect(readdirSync(place('stuck'))).toEqual(['.vezorivarive-work.json']);
  expect(noted()).toEqual([place('stuck')]);
});

it('recovers the folder of a server after an interrupted restore', async () => {
  make('servers', 'old-server-5');
  mkdirSync(place('servers', 'vezorivarive-restore-swap-5'));
  // The process id is 4194305, one above the limit of 64-bit Linux, so no running process there
  // can own the interrupted restore.
  const note = { folder: 'a', pid: 2 ** 22 + 1, state: 'exchanging', kept: [] };
  writeFileSync(place('servers', 'vezorivarive-restore-swap-5.json'), JSON.stringify(note));
  const { finishInterruptedFolderWork } = await start({
    'servers.json': [{ id: 'a', name: 'a', serverPath: place('servers', 'a') }],
  });
  await finishInterruptedFolderWork();
  expect(readdirSync(place('servers'))).toEqual(['a']);
  // The `level.dat` was written to `old-server-5`, so finding it here proves that the old folder
  // was moved back to the server's path.
  expect(isThere('servers', 'a')).toBe(true);
});
