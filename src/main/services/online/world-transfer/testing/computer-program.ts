/* One member's computer as a separate process that tests can kill at any moment. The parent process sends the commands. */
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { application } from '../../../../application';
import type { ShellWindow } from '../../../../shell';
import { answerCommands, tellTest } from '../../../../testing/commands';
import { setBroadcastRendererWindow } from '../../../app/broadcast';
import { upsertServerInList } from '../../../servers/list';
import { backendClient } from '../../backend';
import { sharedFilesOf, WorldNotes } from '../../world-files';
import { downloadWorld, type SharedWorld, uploadWorld } from '..';

const notes = new WorldNotes(application.userDataDir);
let running = new AbortController();
let hostRoleAsked = () => {};
let mostMemory = 0;
const pauses = monitorEventLoopDelay({ resolution: 5 });
pauses.enable();

setBroadcastRendererWindow({
  id: 1,
  destroyed: false,
  post: (said: object) => tellTest({ said }),
} as Partial<ShellWindow> as ShellWindow);

/** The local record has the same id as the server in the cloud. */
const worldOf = (id: string, folder: string): SharedWorld => ({
  serverId: id,
  cloudServerId: id,
  folder,
  isSharedFile: sharedFilesOf({ serverType: 'vanilla' }),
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
          hostRoleAsked = resolve;
          tellTest({ asksForRole: true });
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
    hostRoleAsked();
  },
  async cancel() {
    running.abort();
    running = new AbortController();
  },
  /** Since the last call, in megabytes. */
  async peakMemory() {
    const most = mostMemory;
    mostMemory = process.memoryUsage.rss() / 1024 ** 2;
    return most;
  },
  /** The longest time since the last call for which the event loop was blocked, in milliseconds. */
  async longestBlock() {
    const longest = pauses.max / 1e6;
    pauses.reset();
    return longest;
  },
};

export type Commands = typeof commands;

setInterval(() => {
  mostMemory = Math.max(mostMemory, process.memoryUsage.rss() / 1024 ** 2);
}, 10).unref();

answerCommands(commands);
