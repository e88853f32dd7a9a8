/* The computer of one member, as a program of its own that can be killed at any moment. Its game is a file that grows. */
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { application } from '../../../../application';
import { analyticsService } from '../../../app/analytics';
import { upsertServerInList } from '../../../servers/list';
import { backendClient } from '../../backend';
import { sharedFilesOf, WorldNotes } from '../../world-files';
import { HostedWorld } from '../hosted-world';
import { nameCloudVersion } from '../name-version';
import { restoreWorld } from '../restore';
import { isHeldHere } from '../role';
import type { Choice } from '../turns';

// Whoever tries again does so at once.
Math.random = () => 0;

const [, , , id = '', folder = '', userId = '', owns = ''] = process.argv;
const note = new WorldNotes(application.userDataDir).of(id);
const FILES = ['world/level.dat', 'world/region/r.0.0.mca'];
const backup = join(folder, '..', 'backup');

let isGameOn = false;
let isRestoring = false;
let sendsAtEnd = true;
const tell = (message: object) => void process.send?.(message);
const setGame = (isOn: boolean) => {
  isGameOn = isOn;
  tell({ isGameOn });
};

const hosted = new HostedWorld({
  find: async () => ({
    serverId: id,
    cloudServerId: id,
    userId,
    folder,
    isShared: sharedFilesOf({ serverType: 'vanilla' }),
    note,
  }),
  isOwner: async () => owns === 'owner',
  sendsAtEnd: () => sendsAtEnd,
  stopGame: async () => {
    setGame(false);
    hosted.leave();
  },
  pauseMs: 100,
});

const read = (file: string): string => {
  try {
    return readFileSync(join(folder, file), 'utf8');
  } catch {
    return '';
  }
};

const save = (world: string) => {
  mkdirSync(join(folder, 'world/region'), { recursive: true });
  for (const file of FILES) writeFileSync(join(folder, file), world);
};

const orders = {
  async signIn(email: string) {
    const client = await backendClient();
    await client?.auth.signInWithPassword({ email, password: 'secret' });
    await upsertServerInList({ id, name: 'Cove', serverPath: folder, serverType: 'vanilla', ram: 256 });
    if ((await note.read()).role) hosted.leave();
  },
  /** Answers what the world holds, as the game reads it. */
  async start(choice?: Choice) {
    if (isGameOn) return FILES.map(read)[0];
    if (isRestoring) throw new Error('A backup is being restored');
    try {
      await hosted.arrive({ signal: new AbortController().signal, choice });
      const [one, other] = FILES.map(read);
      if (one !== other) throw new Error(`A game starts on two versions: ${one} and ${other}`);
      setGame(true);
      return one;
    } catch (error) {
      hosted.leave();
      throw error;
    }
  },
  /** The game saves. */
  async play(what: string) {
    if (!isGameOn) return false;
    save(`${read(FILES[0] ?? '')}${what} `);
    return true;
  },
  /** The player puts a new world in the place of the old one. Answers what that held. */
  async renew(what: string) {
    if (isGameOn || isRestoring || hosted.isBusy || hosted.turn === 'arriving') return undefined;
    const old = read(FILES[0] ?? '');
    rmSync(join(folder, 'world'), { recursive: true, force: true });
    save(`${what} `);
    return old;
  },
  async backUp() {
    if (isGameOn || hosted.isBusy || !existsSync(join(folder, 'world'))) return;
    rmSync(backup, { recursive: true, force: true });
    cpSync(join(folder, 'world'), backup, { recursive: true, preserveTimestamps: true });
  },
  /** Returns what the replaced world held, or undefined when nothing was restored. */
  async restoreBackup() {
    if (isGameOn || isRestoring || hosted.turn === 'arriving' || !existsSync(backup)) return undefined;
    isRestoring = true;
    try {
      return await hosted.restoreLocally(async () => {
        const replaced = read(FILES[0] ?? '');
        const [restored, old] = [`${backup}-restored`, `${backup}-old`];
        for (const place of [restored, old]) rmSync(place, { recursive: true, force: true });
        cpSync(backup, restored, { recursive: true, preserveTimestamps: true });
        renameSync(join(folder, 'world'), old);
        renameSync(restored, join(folder, 'world'));
        return replaced;
      });
    } finally {
      isRestoring = false;
    }
  },
  keep: () => nameCloudVersion(id, 'Kept'),
  restore: (backupTime: string) => restoreWorld(hosted, { backupTime }),
  async stop(sends = true) {
    if (!isGameOn) return;
    sendsAtEnd = sends;
    setGame(false);
    hosted.leave();
  },
  /** As when the backend tells of its row. */
  async look() {
    const client = await backendClient();
    const { data } = (await client?.from('multihost_servers').select().eq('id', id).maybeSingle()) ?? {};
    if (data && data.host_user_id === userId && (await isHeldHere(data))) await hosted.returnStray();
  },
  async settle() {
    await hosted.leaveNow();
    return hosted.turn;
  },
  /** Answers what is safe now. */
  async upload() {
    const before = read(FILES[0] ?? '');
    await hosted.upload();
    return before;
  },
  download: () => hosted.download(),
  note: () => note.read(),
  install: async () => (await analyticsService.ensureIdsLoaded()).installId,
};

export type Orders = typeof orders;

process.on(
  'message',
  async ({ order, name, args }: { order: number; name: keyof Orders; args: readonly never[] }) => {
    try {
      const work = orders[name] as (...args: readonly never[]) => Promise<unknown>;
      tell({ order, answer: (await work(...args)) ?? null });
    } catch (error) {
      if (messageOf(error)) tell({ order, failure: messageOf(error), code: knownFailureOf(error)?.code });
      else tell({ order, failure: JSON.stringify([error, Object(error).stack, Object(error).errors]) });
    }
  },
);
process.on('disconnect', () => process.exit());
tell({ isReady: true });
