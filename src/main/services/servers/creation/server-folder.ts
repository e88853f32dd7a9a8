import { readdir } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { abortable, abortableSleep, TimeoutError } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { inAnsweringFolder, placeInTime } from '#node/folders/answering';
import { normalizeDir, workOn } from '#node/folders/journal';
import { endGameIn, gameRunningIn } from '#node/game-process';
import { checkWorldsAreFree, heldWorldIn } from '#node/held-worlds';
import { isWithin } from '#node/places';
import type { StoredServer } from '#shared/types/server-record';
import { userPreferencesService } from '../../app/preferences';
import { checkPlaceForServer, folderJournal } from '../folders';
import {
  deleteServerByPathMain,
  isServerListComplete,
  onServerListChange,
  readServerList,
  settleRestores,
} from '../list';
import { endLeftoverServices, hasService } from './leftover-services';

export const foldersOf = (servers: readonly Pick<StoredServer, 'serverPath' | 'backupPath'>[]): string[] =>
  servers.flatMap(({ serverPath, backupPath }) => [serverPath ?? [], backupPath ?? []].flat());

/** A server's folder goes with the server, so nothing else may be in it, and it may be in no other's. */
async function checkPlace(path: string, begun: readonly string[]): Promise<void> {
  const folder = await placeInTime(path);
  const { defaultServerDirectory } = await userPreferencesService.getAll();
  if (defaultServerDirectory && isWithin(await placeInTime(defaultServerDirectory), folder)) {
    throw new FailureError('newServerInPlaceOfAll', { folder: path });
  }
  const taken = await Promise.all([...begun, ...foldersOf(await readServerList())].map(placeInTime));
  if (taken.some((other) => isWithin(folder, other) || isWithin(other, folder))) {
    throw new FailureError('newServerInOtherServer', { folder: path });
  }
}

async function isEmpty(folder: string): Promise<boolean> {
  try {
    return (await readdir(folder)).length === 0;
  } catch (error) {
    return codeOf(error) === 'ENOENT';
  }
}

/** The folders that are being cleared, perhaps on a drive that takes no writes at the moment. */
const clearing = new Map<string, Promise<void>>();

/** Removes what an attempt leaves in a folder, once it has `come` about. */
function clear(folder: string, come: Promise<unknown>): Promise<void> {
  const cleared = come
    .then(
      () => discardServerFolder(folder),
      () => {}, // nothing has come about
    )
    .catch((error) => console.error(`[WizardCreation] ${folder} was not cleared:`, messageOf(error)))
    .finally(() => clearing.delete(folder));
  clearing.set(folder, cleared);
  return cleared;
}

/**
 * Whether an earlier attempt has left the folder. The list of begun folders may be lost; then the folder says so itself.
 * It is not believed while something works there: another application, with data of its own, may be at it.
 */
async function isLeftByCreation(folder: string): Promise<boolean> {
  if (await folderJournal.has(folder)) return true;
  const found = await inAnsweringFolder(folder, () => workOn(folder));
  if (found?.work !== 'creation' || found.isTorn) return false;
  return !((await hasService(folder)) || (await gameRunningIn(folder)) || (await heldWorldIn(folder)));
}

/** Makes sure that a new server can have a folder. */
async function prepareFolder(folder: string, begun: readonly string[]): Promise<void> {
  await inAnsweringFolder(folder, async () => clearing.get(folder));
  await checkPlaceForServer(folder);
  await checkPlace(folder, begun);
  if (await isLeftByCreation(folder)) {
    await settling; // it may be about to be removed
    await clear(folder, Promise.resolve());
  }
  if (!(await inAnsweringFolder(folder, () => isEmpty(folder)))) {
    throw new FailureError('newServerFolderNotEmpty', { folder });
  }
}

/** The list of begun folders is written for one creation after another, which takes time on a busy disk. */
const LONGEST_BEGIN_MS = 30_000;
/** A drive that is well clears a folder within this time. */
const CLEARED_BY_MS = 1000;

async function markFolder(folder: string, signal?: AbortSignal): Promise<void> {
  const marked = folderJournal.begin(folder, 'creation');
  try {
    await abortable(
      inAnsweringFolder(folder, () => marked, LONGEST_BEGIN_MS),
      signal,
    );
  } catch (error) {
    // Whoever gives up does not wait for the drive. What still comes about there goes again behind them.
    const isGivenUp = signal?.aborted || error instanceof TimeoutError;
    if (isGivenUp) await Promise.race([clear(folder, marked), abortableSleep(CLEARED_BY_MS)]);
    throw error;
  }
}

/** Takes a folder for a new server. `begun` are those of the other creations, which never wait for this one. */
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

/** Fails when what lies there now is not what this creation has begun: the drive of that place may have come back. */
export async function checkFolderIsBegun(folder: string): Promise<void> {
  const found = await inAnsweringFolder(folder, () => workOn(folder));
  if (found?.work !== 'creation') throw new FailureError('newServerFolderReplaced', { folder });
}

/** Deletes a begun folder, and ends what still works in it. While something of it is there, it stays written down. */
export async function discardServerFolder(folder: string): Promise<void> {
  let isBegun: boolean;
  try {
    isBegun = (await inAnsweringFolder(folder, () => workOn(folder))) !== undefined;
  } catch (error) {
    return console.error(`[WizardCreation] ${folder} is left to the next start:`, messageOf(error));
  }
  // What bears no mark was put there by somebody else, while the drive of the new server was away for instance.
  if (!isBegun) return folderJournal.discard(folder);
  const answer = await deleteServerByPathMain(folder);
  const isForeign = !answer.success && isServerListComplete(); // a server has moved in since
  if (isForeign) await folderJournal.finish(folder);
  else if (!answer.success || answer.leftFolders)
    console.error(`[WizardCreation] ${folder} was not deleted:`, answer);
}

async function endWorkers(folder: string): Promise<void> {
  for (const end of [endLeftoverServices, endGameIn]) {
    await end(folder).catch((error) =>
      console.error(`[WizardCreation] What still works in ${folder} was not ended:`, messageOf(error)),
    );
  }
  await checkWorldsAreFree(folder);
}

let settling: Promise<void> = Promise.resolve();

/**
 * Settles what the end of the application has cut short: creations, copies, moves, removals and restores. While the list
 * of servers cannot be read, any of the folders may be a server's; then it waits for the list.
 */
export function settleFolderWork(): Promise<void> {
  settling = settle().catch((error) =>
    console.error('[Files] Cut-short work was not settled:', messageOf(error)),
  );
  return settling;
}

async function settle(): Promise<void> {
  const servers = await readServerList();
  if (!isServerListComplete()) {
    const unsubscribe = onServerListChange(() => {
      unsubscribe();
      void settleFolderWork();
    });
    return;
  }
  await Promise.all([folderJournal.settle({ owned: foldersOf(servers), endWorkers }), settleRestores()]);
}
