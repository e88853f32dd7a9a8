/*
 * The application of one member in a process that a test can kill at any moment. A growing file stands in for the
 * game.
 */
import { cpSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { application } from '../../../../application';
import { answerCommands, tellTest } from '../../../../testing/commands';
import { analyticsService } from '../../../app/analytics';
import { upsertServerInList } from '../../../servers/list';
import { backendClient } from '../../backend';
import { sharedFilesOf, WorldNotes } from '../../world-files';
import { backUpCloudVersion } from '../cloud-version-backups';
import { HostedWorld } from '../hosted-world';
import { restoreLocally, restoreWorld } from '../restore';
import { isHeldHere } from '../role-requests';
import type { Choice } from '../version-comparison';

// Removes the random delay between retries.
Math.random = () => 0;

const [, , , id = '', folder = '', userId = '', owns = ''] = process.argv;
const note = new WorldNotes(application.userDataDir).of(id);
const FILES = ['world/level.dat', 'world/region/r.0.0.mca'];
const backup = join(folder, '..', 'backup');

let isGameOn = false;
let isRestoring = false;
let sendsAtEnd = true;
const setGame = (isOn: boolean) => {
  isGameOn = isOn;
  tellTest({ isGameOn });
};

const hosted = new HostedWorld({
  find: async () => ({
    serverId: id,
    cloudServerId: id,
    userId,
    folder,
    isSharedFile: sharedFilesOf({ serverType: 'vanilla' }),
    note,
    isOwner: async () => owns === 'owner',
  }),
  sendsAtEnd: () => sendsAtEnd,
  stopGame: async () => {
    setGame(false);
    hosted.stopHosting();
  },
  lastUploadDelayMs: 100,
});

const read = (file: string): string => {
  try {
    return readFileSync(join(folder, file), 'utf8');
  } catch {
    return '';
  }
};

/** Replaces each file as a whole, as games do, so that a crash never leaves an empty one. */
const save = (world: string) => {
  mkdirSync(join(folder, 'world/region'), { recursive: true });
  for (const file of unsaved) writeFileSync(file, world);
  finishSave();
};
const unsaved = FILES.map((_, index) => join(folder, '..', `unsaved-${index}`));
const finishSave = () => {
  for (const [index, file] of unsaved.entries()) {
    if (existsSync(file)) renameSync(file, join(folder, FILES[index] ?? ''));
  }
};
// After a crash between the two files, the second one still has to be replaced.
if (!existsSync(unsaved[0] ?? '')) finishSave();

const commands = {
  async signIn(email: string) {
    const client = await backendClient();
    await client?.auth.signInWithPassword({ email, password: 'secret' });
    await upsertServerInList({ id, name: 'Cove', serverPath: folder, serverType: 'vanilla', ram: 256 });
    if ((await note.read()).role) hosted.stopHosting();
  },
  /** Returns the contents of the world as the game reads them. */
  async start(choice?: Choice) {
    if (isGameOn) return FILES.map(read)[0];
    if (isRestoring) throw new Error('A backup is being restored');
    try {
      await hosted.prepareToHost({ signal: new AbortController().signal, choice });
      const [one, other] = FILES.map(read);
      if (one !== other) throw new Error(`A game starts on two versions: ${one} and ${other}`);
      setGame(true);
      return one;
    } catch (error) {
      hosted.stopHosting();
      throw error;
    }
  },
  async play(what: string) {
    if (!isGameOn) return false;
    save(`${read(FILES[0] ?? '')}${what} `);
    return true;
  },
  /** The player replaces the world with a new one. Returns the contents of the old one. */
  async replaceWorld(what: string) {
    if (isGameOn || isRestoring || hosted.isBusy || hosted.state === 'preparing') return undefined;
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
  /** Returns the contents of the replaced world, or undefined when nothing was restored. */
  async restoreBackup() {
    if (isGameOn || isRestoring || hosted.state === 'preparing' || !existsSync(backup)) return undefined;
    isRestoring = true;
    try {
      return await restoreLocally(hosted, async () => {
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
  nameVersion: () => backUpCloudVersion(id, 'Kept'),
  restore: (backupTime: string) => restoreWorld(hosted, { backupTime }),
  async stop(sends = true) {
    if (!isGameOn) return;
    sendsAtEnd = sends;
    setGame(false);
    hosted.stopHosting();
  },
  /** Reacts to the backend's row as the application does. */
  async releaseStaleRole() {
    const client = await backendClient();
    const { data } = (await client?.from('multihost_servers').select().eq('id', id).maybeSingle()) ?? {};
    if (data && data.host_user_id === userId && (await isHeldHere(data))) await hosted.releaseStaleRole();
  },
  async finishHosting() {
    await hosted.finishHosting();
    return hosted.state;
  },
  /** Returns the uploaded contents. */
  async upload() {
    const before = read(FILES[0] ?? '');
    await hosted.upload();
    return before;
  },
  download: () => hosted.download(),
  note: () => note.read(),
  install: async () => (await analyticsService.ensureIdsLoaded()).installId,
};

export type Commands = typeof commands;

answerCommands(commands);
