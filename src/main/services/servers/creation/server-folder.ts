import { readdir } from 'node:fs/promises';
import { dirname, isAbsolute } from 'node:path';
import { abortable, abortableSleep, TimeoutError } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { folderState } from '#node/folders/folder-state';
import { canonicalPathWithTimeout, withFolderTimeout } from '#node/folders/folder-timeout';
import { normalizeDir, readWorkMark } from '#node/folders/journal';
import { endGameIn, gameRunningIn } from '#node/game-process';
import { checkWorldsAreFree, openWorldIn } from '#node/open-worlds';
import { isWithin } from '#node/paths';
import type { StoredServer } from '#shared/types/server-record';
import { userPreferencesService } from '../../app/preferences';
import { checkPlaceForServer, folderJournal } from '../folders';
import {
  deleteServerByPathMain,
  finishInterruptedRestores,
  isServerListComplete,
  onServerListChange,
  readServerList,
} from '../list';
import { endLeftoverServices, hasService } from './leftover-services';

export const foldersOf = (servers: readonly Pick<StoredServer, 'serverPath' | 'backupPath'>[]): string[] =>
  servers.flatMap(({ serverPath, backupPath }) => [serverPath ?? [], backupPath ?? []].flat());

/** Removing a server deletes its folder, so the folder must not contain or lie in that of another server. */
async function checkPlace(path: string, begun: readonly string[]): Promise<void> {
  const folder = await canonicalPathWithTimeout(path);
  const { defaultServerDirectory } = await userPreferencesService.getAll();
  if (defaultServerDirectory && isWithin(await canonicalPathWithTimeout(defaultServerDirectory), folder)) {
    throw new FailureError('newServerInPlaceOfAll', { folder: path });
  }
  const taken = await Promise.all(
    [...begun, ...foldersOf(await readServerList())].map(canonicalPathWithTimeout),
  );
  if (taken.some((other) => isWithin(folder, other) || isWithin(other, folder))) {
    throw new FailureError('newServerInOtherServer', { folder: path });
  }
}

/** Throws if all listed servers beside the new one are missing, because their drive is disconnected. */
async function checkDriveIsConnected(path: string): Promise<void> {
  const folder = dirname(path);
  const servers = await readServerList();
  if (!servers.some(({ serverPath }) => serverPath && isWithin(serverPath, folder))) return;
  const state = await folderState(folder);
  if (state === 'silent') throw new FailureError('folderSilent', { folder });
  if (state !== 'filled') throw new FailureError('newServerPlaceAway', { folder });
}

async function isEmpty(folder: string): Promise<boolean> {
  try {
    return (await readdir(folder)).length === 0;
  } catch (error) {
    return codeOf(error) === 'ENOENT';
  }
}

/** Unfinished deletions by folder; a drive may be temporarily unavailable. */
const clearing = new Map<string, Promise<void>>();

/** Deletes a folder after `creation`, the work that creates it, has ended. */
function clear(folder: string, creation: Promise<unknown>): Promise<void> {
  const cleared = creation
    .then(
      () => discardServerFolder(folder),
      () => {}, // no folder was created
    )
    .catch((error) => console.error(`[WizardCreation] ${folder} could not be deleted:`, messageOf(error)))
    .finally(() => clearing.delete(folder));
  clearing.set(folder, cleared);
  return cleared;
}

/**
 * Whether an earlier attempt left the folder. If the journal is lost, a marker file in the folder tells. The marker
 * does not count while a process works there, which may belong to another installation.
 */
async function isLeftByCreation(folder: string): Promise<boolean> {
  const mark = await withFolderTimeout(folder, () => readWorkMark(folder));
  if (mark?.work === 'copy' || mark?.work === 'move') return false; // it may still be running
  if (await folderJournal.has(folder)) return true;
  if (mark?.work !== 'creation' || mark.isUnreadable) return false;
  return !((await hasService(folder)) || (await gameRunningIn(folder)) || (await openWorldIn(folder)));
}

/** Throws unless a new server can use the folder. Removes the rest of an earlier attempt. */
async function prepareFolder(folder: string, begun: readonly string[]): Promise<void> {
  await withFolderTimeout(folder, async () => clearing.get(folder));
  await checkPlace(folder, begun);
  await checkDriveIsConnected(folder);
  await checkPlaceForServer(folder);
  if (await isLeftByCreation(folder)) {
    await settling; // the cleanup at the start of the application may be deleting this folder
    await clear(folder, Promise.resolve());
  }
  if (!(await withFolderTimeout(folder, () => isEmpty(folder)))) {
    throw new FailureError('newServerFolderNotEmpty', { folder });
  }
}

/** Creations write to the journal one after another, which can take long on a busy disk. */
const MAX_BEGIN_MS = 30_000;
/** How long a cancelled creation waits for its cleanup, which continues in the background. */
const MAX_CLEAR_WAIT_MS = 1000;

/** Creates the folder with a marker file, which stays until the server is in the list. */
async function markFolder(folder: string, signal?: AbortSignal): Promise<void> {
  const marked = folderJournal.begin(folder, 'creation');
  try {
    await abortable(
      withFolderTimeout(folder, () => marked, MAX_BEGIN_MS),
      signal,
    );
  } catch (error) {
    // Does not wait long for a slow drive. If it creates the folder later, the background cleanup deletes it.
    const isGivenUp = signal?.aborted || error instanceof TimeoutError;
    if (isGivenUp) await Promise.race([clear(folder, marked), abortableSleep(MAX_CLEAR_WAIT_MS)]);
    throw error;
  }
}

/** Creates the folder of a new server. `begun` contains the folders of other running creations. */
export async function beginServerFolder(
  path: string,
  begun: readonly string[],
  signal?: AbortSignal,
): Promise<void> {
  if (!isAbsolute(path.trim())) throw new FailureError('newServerWithoutFolder');
  const folder = normalizeDir(path);
  try {
    await abortable(prepareFolder(folder, begun), signal);
    await markFolder(folder, signal);
  } catch (error) {
    if (!(error instanceof TimeoutError)) throw error;
    throw new FailureError('folderSilent', { folder }, { cause: error });
  }
}

/** Throws if the folder was replaced since the creation began, for example because its drive was mounted again. */
export async function checkFolderIsBegun(folder: string): Promise<void> {
  const mark = await withFolderTimeout(folder, () => readWorkMark(folder));
  if (mark?.work !== 'creation') throw new FailureError('newServerFolderReplaced', { folder });
}

/** The failures for a folder that another server uses now. */
const USED_BY_OTHERS = new Set<string | undefined>(['folderNotOfServerAlone', 'folderOfOtherServer']);

/**
 * Stops all processes of an unfinished folder and deletes it. The journal keeps the folder until that has succeeded.
 */
export async function discardServerFolder(folder: string): Promise<void> {
  let isBegun: boolean;
  try {
    isBegun = (await withFolderTimeout(folder, () => readWorkMark(folder))) !== undefined;
  } catch (error) {
    return console.error(`[WizardCreation] ${folder} will be deleted at the next start:`, messageOf(error));
  }
  // A folder without a marker belongs to the user, for example if the server's drive is no longer mounted.
  if (!isBegun) return folderJournal.discard(folder);
  const answer = await deleteServerByPathMain(folder);
  const isForeign = !answer.success && USED_BY_OTHERS.has(answer.failure?.code) && isServerListComplete();
  if (isForeign) await folderJournal.finish(folder);
  else if (!answer.success || answer.leftFolders)
    console.error(`[WizardCreation] ${folder} was not deleted:`, answer);
}

/** Stops the leftover processes in an unfinished folder. Throws if one of its worlds is still open. */
async function endWorkers(folder: string): Promise<void> {
  for (const end of [endLeftoverServices, endGameIn]) {
    await end(folder).catch((error) =>
      console.error(`[WizardCreation] A process in ${folder} could not be stopped:`, messageOf(error)),
    );
  }
  await checkWorldsAreFree(folder);
}

let settling: Promise<void> = Promise.resolve();

/**
 * Completes or undoes creations, copies, moves, removals and restores that the last end of the application interrupted.
 * Waits for a readable server list, because otherwise any of the folders may belong to a server.
 */
export function finishInterruptedFolderWork(): Promise<void> {
  settling = settle().catch((error) =>
    console.error('[Files] Interrupted folder work could not be completed:', messageOf(error)),
  );
  return settling;
}

async function settle(): Promise<void> {
  const servers = await readServerList();
  if (!isServerListComplete()) {
    const unsubscribe = onServerListChange(() => {
      unsubscribe();
      void finishInterruptedFolderWork();
    });
    return;
  }
  await Promise.all([
    folderJournal.settle({ owned: foldersOf(servers), endWorkers }),
    finishInterruptedRestores(),
  ]);
}
