import { mkdir, mkdtemp, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { FolderJournal } from '#node/folders/journal';
import { stubHome, stubTemporaryFolder } from '#node/testing/machine';
import type { StoredServer } from '#shared/types/server-record';
import { receiveFromPage } from '../../../../channels';
import { WatchingWindow } from '../../running/testing/window';
import { registerServerListChannels } from '../handlers';
import { ServerListBackups } from '../list-backups';
import { ServerRelocation } from '../relocation';
import { ServerRemoval } from '../removal';
import type { ServerRuntime } from '../runtime';
import { ServerList } from '../server-list';

/** Creates a temporary folder in which servers are allowed. */
export async function makeServersFolder(): Promise<string> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'vezorivarive-servers-')));
  stubTemporaryFolder(join(folder, 'temporary'));
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true, force: true });
  });
  return folder;
}

/** Creates files that contain their own paths. */
export async function makeFiles(...paths: readonly string[]): Promise<void> {
  for (const path of paths) {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, path);
  }
}

export const server = (id: string, fields: Partial<StoredServer> = {}): StoredServer => ({
  id,
  name: id,
  ...fields,
});

/** Sends a request as the page would, and returns the answer or the error message. */
export const ask = (channel: string, ...args: readonly unknown[]): Promise<unknown> =>
  new WatchingWindow(receiveFromPage).ask(channel, ...args);

/** Registers the list channels with a temporary folder and simulated running servers. */
export async function setUpChannels() {
  const folder = await makeServersFolder();
  const userData = join(folder, 'home', 'user-data');
  stubHome(join(folder, 'home'));
  const list = new ServerList(userData);
  /** The running servers, and what is needed to stop them. */
  const running = new Map<string, 'stop' | 'end of its service' | 'nothing'>();
  const asked: string[] = [];
  /** The servers whose files are watched. */
  const watched = new Set<string>();
  const runtime: ServerRuntime = {
    isServerActive: (id) => running.has(id),
    stopExistingServer: async (id) => {
      asked.push(`stop ${id}`);
      if (running.get(id) !== 'stop') return { success: false, error: 'No answer' };
      running.delete(id);
      return { success: true };
    },
    endServiceOfFolder: async (path) => {
      asked.push(`end the service of ${basename(path)}`);
      for (const [id, by] of running) if (by === 'end of its service') running.delete(id);
    },
    finishInterruptedRestore: async () => {},
    startWatchers: async (id) => void watched.add(id),
    stopWatchersAsync: async (id) => void watched.delete(id),
    syncSettings: async ({ id }, change) => {
      if (running.get(id) === 'nothing') throw new Error('No answer');
      if (running.has(id)) asked.push(`sync ${Object.keys(change)} of ${id}`);
    },
  };
  const journal = new FolderJournal(join(userData, 'unfinished-server-directories.json'));
  registerServerListChannels({
    list,
    runtime,
    removal: new ServerRemoval(list, runtime, journal),
    relocation: new ServerRelocation(list, runtime, journal),
    backups: new ServerListBackups(list, runtime),
  });
  const place = (...path: readonly string[]) => join(folder, ...path);
  return {
    userData,
    list,
    journal,
    running,
    asked,
    watched,
    place,
    /** Adds a server with a world and a backup. */
    async addServer(id: string, fields: Partial<StoredServer> = {}): Promise<void> {
      const serverPath = place('servers', id);
      await makeFiles(join(serverPath, 'world', 'level.dat'), join(`${serverPath}-backups`, 'first.zip'));
      await list.upsert(server(id, { serverPath, backupPath: `${serverPath}-backups`, ...fields }));
    },
    stored: async () => JSON.parse(await readFile(join(userData, 'servers.json'), 'utf8')) as StoredServer[],
  };
}
