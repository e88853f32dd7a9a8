/* One member's computer as a separate process that tests can kill at any moment. The parent process sends the commands. */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { application } from '../../../../application';
import type { ShellWindow } from '../../../../shell';
import { setBroadcastRendererWindow } from '../../../app/broadcast';
import { upsertServerInList } from '../../../servers/list';
import { backendClient } from '../../backend';
import { sharedFilesOf, WorldNotes } from '../../world-files';
import { downloadWorld, type SharedWorld, uploadWorld } from '..';

const notes = new WorldNotes(application.userDataDir);
let running = new AbortController();
let roleAsked = () => {};
let mostMemory = 0;
const pauses = monitorEventLoopDelay({ resolution: 5 });
pauses.enable();

const tell = (message: object) => void process.send?.(message);

setBroadcastRendererWindow({
  id: 1,
  destroyed: false,
  post: (said: object) => tell({ said }),
} as Partial<ShellWindow> as ShellWindow);

/** The local record has the same id as the server in the cloud. */
const worldOf = (id: string, folder: string): SharedWorld => ({
  serverId: id,
  cloudServerId: id,
  folder,
  isShared: sharedFilesOf({ serverType: 'vanilla' }),
  note: notes.of(id),
});

const commands = {
  async signIn(email: string) {
    const client = await backendClient();
    await client?.auth.signInWithPassword({ email, password: 'secret' });
  },
  async addServer(id: string, serverPath: string) {
    await upsertServerInList({ id, name: 'Cove', serverPath, serverType: 'vanilla', ram: 256 });
  },
  upload: (id: string, folder: string) =>
    uploadWorld(worldOf(id, folder), {
      signal: running.signal,
      confirmRole: () =>
        new Promise<void>((resolve) => {
          roleAsked = resolve;
          tell({ asksForRole: true });
        }),
    }),
  download: (id: string, folder: string, options: object = {}) =>
    downloadWorld(worldOf(id, folder), {
      signal: running.signal,
      confirm: async (unsent) => {
        throw new Error(`Never sent: ${unsent.join(', ')}`);
      },
      ...options,
    }),
  async giveRole() {
    roleAsked();
  },
  async cancel() {
    running.abort();
    running = new AbortController();
  },
  /** The peak memory since the last call, in megabytes. */
  async memory() {
    const most = mostMemory;
    mostMemory = process.memoryUsage.rss() / 1024 ** 2;
    return most;
  },
  /** The longest time since the last call for which the event loop was blocked, in milliseconds. */
  async pause() {
    const longest = pauses.max / 1e6;
    pauses.reset();
    return longest;
  },
};

setInterval(() => {
  mostMemory = Math.max(mostMemory, process.memoryUsage.rss() / 1024 ** 2);
}, 10).unref();

process.on(
  'message',
  async ({ id, name, args }: { id: number; name: keyof typeof commands; args: readonly string[] }) => {
    try {
      const order = commands[name] as (...args: readonly string[]) => Promise<unknown>;
      tell({ id, answer: (await order(...args)) ?? null });
    } catch (error) {
      tell({ id, failure: error instanceof Error ? error.message : String(error) });
    }
  },
);
process.on('disconnect', () => process.exit());
tell({ isReady: true });
