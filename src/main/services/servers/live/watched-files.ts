import { rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isAbort } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { folderReturn, folderState } from '#node/folders/folder-state';
import { readTextWithTimeout, WAKE_MS } from '#node/folders/folder-timeout';
import { Listeners } from '#node/listeners';
import { exists, makeFolder } from '#node/paths';
import { SCHEDULED_TASKS_FILES } from '#shared/rules/scheduled-tasks';
import { getServerRecord, isBedrockServerId } from '../list';
import { FileWatch, type StabilityLimits } from './file-watch';
import { applyPlayerFile, recomputeAndBroadcastPlayerData } from './player-data';
import { PLAYER_LISTS, playerListFile, readList } from './player-rows';

/** The paths of the scheduled tasks in a server's folder, now and in earlier versions. */
export const [SCHEDULED_TASKS_FILE, FORMER_TASKS_FILE] = SCHEDULED_TASKS_FILES;
const PROPERTIES_FILE = 'server.properties';
/** Watched only because members of a shared server synchronise this file. */
const BANNED_ADDRESSES_FILE = 'banned-ips.json';

const STABILITY_LIMITS = {
  players: { stableMs: 50, longestMs: 1000 },
  tasks: { stableMs: 50, longestMs: 2000 },
  properties: { stableMs: 100, longestMs: 2000 },
} as const satisfies Record<string, StabilityLimits>;

/** A changed and completely written file of a server. */
export interface ServerFileChange {
  readonly serverId: string;
  /** The path in the server's folder. */
  readonly file: string;
  readonly text: string;
}

const changeListeners = new Listeners<[ServerFileChange]>('ServerFiles');
const watchListeners = new Listeners<[serverId: string]>('ServerFiles');
const returnListeners = new Listeners<[serverId: string]>('ServerFiles');
const watches = new Map<string, Promise<FileWatch | undefined>>();
/** The searches for missing folders, by server. */
const searches = new Map<string, AbortController>();
const rawTexts = new Map<string, Map<string, string>>();

/** Calls the listener when player lists, properties or scheduled tasks of a server change on disk. */
export const onServerFileChange = (listener: (change: ServerFileChange) => unknown): (() => void) =>
  changeListeners.add(listener);

/** Calls the listener when the files of a server exist and are being watched. */
export const onServerFilesWatched = (listener: (serverId: string) => unknown): (() => void) =>
  watchListeners.add(listener);

/**
 * Calls the listener when the missing folder of a server is there again, for example because its drive was connected.
 * Its files are being watched by then.
 */
export const onServerFolderReturn = (listener: (serverId: string) => unknown): (() => void) =>
  returnListeners.add(listener);

/** The last known text of a file. Code that writes a file sets it first, to recognise its own change. */
export const getSnapshotRawText = (serverId: string, file: string): string | undefined =>
  rawTexts.get(serverId)?.get(file);

export function setSnapshotRawText(serverId: string, file: string, text: string): void {
  const texts = rawTexts.get(serverId) ?? new Map<string, string>();
  rawTexts.set(serverId, texts.set(file, text));
}

/** Moves the tasks file of earlier versions, which was directly in the server's folder. */
export async function migrateScheduledTasksPathIfNeeded(serverPath: string): Promise<void> {
  const [from, to] = [join(serverPath, FORMER_TASKS_FILE), join(serverPath, SCHEDULED_TASKS_FILE)];
  if ((await exists(to)) || !(await exists(from))) return;
  await makeFolder(dirname(to));
  await rename(from, to);
}

async function ensureFileExists(path: string, content: string): Promise<void> {
  await makeFolder(dirname(path));
  await writeFile(path, content, { flag: 'wx' }).catch(async (error) => {
    if (codeOf(error) === 'EEXIST') return;
    await rm(path, { force: true }); // on a full drive, an empty file would remain
    throw error;
  });
}

/**
 * Watches the files of a server, unless they are already watched or the server has no folder. Files in a missing folder
 * are watched as soon as it is back.
 */
export async function startWatchers(serverId: string): Promise<void> {
  const watch = watches.get(serverId) ?? open(serverId);
  watches.set(serverId, watch);
  const opened = await watch;
  if (watches.get(serverId) !== watch) return;
  if (!opened) {
    watches.delete(serverId);
  } else if (opened.folder !== (await getServerRecord(serverId))?.serverPath) {
    // The folder was moved while its files were being opened.
    await stopWatchersAsync(serverId);
    await startWatchers(serverId);
  }
}

/** Resolves when the watchers have closed all files of the server. */
export async function stopWatchersAsync(serverId: string): Promise<void> {
  searches.get(serverId)?.abort();
  searches.delete(serverId);
  const watch = watches.get(serverId);
  watches.delete(serverId);
  await (await watch)?.close();
}

/** Runs in the background until the folder is there or `stopWatchersAsync` is called. */
async function watchAfterReturn(serverId: string, folder: string): Promise<void> {
  searches.get(serverId)?.abort();
  const search = new AbortController();
  searches.set(serverId, search);
  try {
    await folderReturn(folder, search.signal);
    if (search.signal.aborted) return;
    await startWatchers(serverId);
    if (search.signal.aborted) return;
    searches.delete(serverId);
    returnListeners.tell(serverId);
  } catch (error) {
    if (!isAbort(error)) console.error(`[PlayerWatchers] The files of ${serverId} are not watched:`, error);
  }
}

async function open(serverId: string): Promise<FileWatch | undefined> {
  const server = await getServerRecord(serverId).catch(() => undefined);
  const folder = server?.serverPath;
  if (!folder) return undefined;
  const state = await folderState(folder, WAKE_MS);
  // Files created in the place of a missing folder would look like the server. Only a shared server begins empty.
  if (state !== 'filled' && !(state === 'empty' && server.multihostSetupPending)) {
    void watchAfterReturn(serverId, folder);
    return undefined;
  }
  const isBedrock = isBedrockServerId(serverId);
  const listOf = new Map(PLAYER_LISTS.map((list) => [playerListFile(list, isBedrock), list]));
  const failed = (what: string) => (error: unknown) =>
    console.error(`[PlayerWatchers] ${what} failed for ${serverId}:`, error);

  await migrateScheduledTasksPathIfNeeded(folder).catch(failed('Moving the scheduled tasks'));
  for (const file of [...listOf.keys(), SCHEDULED_TASKS_FILE, PROPERTIES_FILE]) {
    const content = file === PROPERTIES_FILE ? '' : '[]';
    await ensureFileExists(join(folder, file), content).catch(failed(`Creating ${file}`));
  }

  const watch = new FileWatch(folder, {
    files: {
      ...Object.fromEntries([...listOf.keys()].map((file) => [file, STABILITY_LIMITS.players])),
      [BANNED_ADDRESSES_FILE]: STABILITY_LIMITS.players,
      [SCHEDULED_TASKS_FILE]: STABILITY_LIMITS.tasks,
      [PROPERTIES_FILE]: STABILITY_LIMITS.properties,
    },
    changed: (file, text) => {
      const list = listOf.get(file);
      if (list && !applyPlayerFile(serverId, list, text)) return;
      if (file === BANNED_ADDRESSES_FILE && !readList(text)) return;
      if (file === SCHEDULED_TASKS_FILE && !readList(text)) {
        console.error(`[Players] Failed to parse scheduled-tasks.json on change for ${serverId}`);
        return;
      }
      setSnapshotRawText(serverId, file, text);
      changeListeners.tell({ serverId, file, text });
    },
    // Only the rows of this computer: members of a shared server keep their lists.
    deleted: (file) => {
      const list = listOf.get(file);
      if (list) applyPlayerFile(serverId, list, '[]');
    },
    failed: (file, error) => failed(`Watching ${file}`)(error),
    lost: () => {
      void stopWatchersAsync(serverId);
      void watchAfterReturn(serverId, folder);
    },
  });
  await Promise.all(
    [...listOf.keys(), BANNED_ADDRESSES_FILE, SCHEDULED_TASKS_FILE, PROPERTIES_FILE].map(async (file) => {
      const text = await readTextWithTimeout(join(folder, file)).catch(() => '');
      if (text !== '') setSnapshotRawText(serverId, file, text);
    }),
  );
  await recomputeAndBroadcastPlayerData(serverId);
  watchListeners.tell(serverId);
  return watch;
}
