import { chmod } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { entryPath, extractZip } from '#node/archive';
import { RESTORED_CONTENT } from '#node/backup-files';
import { isAbort, throwIfAborted } from '#node/cancellation';
import { seconds } from '#node/durable';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { rename } from '#node/folders/disk';
import { type ExchangePhase, exchangeFolders, type NewContent } from '#node/folders/exchange';
import type { FileAttributes } from '#node/folders/file-thread';
import { flushTree } from '#node/folders/flush';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { type BeginStep, withStepTimeout } from '#node/folders/folder-timeout';
import { removeTree } from '#node/folders/remove';
import { isThere, walkTree } from '#node/folders/tree';
import { makeFolder } from '#node/paths';
import { isForgedInBackup } from '#shared/rules/own-files';
import type { RestoreRequest } from '#shared/types/control/backups';
import { config } from '../configuration';
import { endLeftoverGame, serializeLifecycle, stopServerAndWait } from '../game';
import { logDebug, logError } from '../log';
import { checkLinkedFolders } from './away-folders';
import { findBackup } from './backup-paths';
import { runExclusively } from './create';
import { type BackupDirectory, readBackupDirectory } from './directory';
import { canBeArchived, RESOURCE_PACK_COPY } from './exclusions';
import {
  endInterruptedRestore,
  isKeptIn,
  partsOf,
  pathInPart,
  recordingLinks,
  type ServerPart,
} from './linked-folders';
import {
  BACKUP_MANIFEST_PATH,
  type BackupManifest,
  type FileTimes,
  parseManifest,
  TOP_FOLDER,
} from './manifest';
import { completeRestore, writeRestoreNote } from './restored-content';
import { flushWorldForBackup, resumeAutosaveAfterBackup } from './save-barrier';
import { missingWorldFolders, pathsOutside, worldAfterRestore, worldNameOf, worldOnlyFolders } from './world';

/** Settings and player lists, which only archives of earlier versions and other programs contain. */
const JAVA_CONFIG_FILES = [
  'server.properties',
  'banned-ips.json',
  'banned-players.json',
  'ops.json',
  'whitelist.json',
  'usercache.json',
];
const BEDROCK_CONFIG_FILES = [
  'server.properties',
  'banned-ips.json',
  'banned-players.json',
  'permissions.json',
  'allowlist.json',
  'usercache.json',
];

/** How long a restore may wait for a single file of its archive. Some files have many gigabytes. */
const FILE_MS = 5 * 60_000;

type IdentifiedRestore = RestoreRequest & { readonly restoreId: string };

/** By restore id. A cancellation may arrive before the request that starts the restore. */
const cancellations = new Map<string, AbortController>();

function cancellationOf(restoreId: string): AbortController {
  const cancellation = cancellations.get(restoreId) ?? new AbortController();
  cancellations.set(restoreId, cancellation);
  return cancellation;
}

export const cancelRestore = (restoreId: string): void => cancellationOf(restoreId).abort();

/** Reads what a backup says about its content. Throws if it is damaged, or no backup of this server. */
async function inspectArchive(archive: string) {
  const readDirectory = () => readBackupDirectory(archive);
  const { rights, manifest = '' } = await withStepTimeout(dirname(archive), readDirectory, FILE_MS);
  const world = await worldNameOf(config().serverDir);
  const worldsOnly = worldOnlyFolders({ path: archive, names: [...rights.keys()] }, world);
  return { rights, manifest, world, worldsOnly };
}

/** Finds out whether a backup can be restored, before its server is stopped. */
export async function checkBackupArchive({
  backupPath,
  backupsRoot,
}: Pick<RestoreRequest, 'backupPath' | 'backupsRoot'>): Promise<void> {
  const { serverDir } = config();
  const { rights } = await inspectArchive(await findBackup(serverDir, backupPath, backupsRoot));
  await checkLinkedFolders(serverDir, rights.keys());
}

/**
 * Replaces the content of the server folder by that of a backup. Files that backups exclude stay, and so does a world
 * that the archive lacks. The server then uses the backup's world. A running game is stopped first and not started
 * again. After a failure or a cancellation the folder is unchanged.
 */
export async function restoreBackupArchive(request: IdentifiedRestore): Promise<void> {
  const { restoreId } = request;
  const { signal } = cancellationOf(restoreId);
  try {
    await restoreUnlessCancelled(request, signal);
  } catch (error) {
    throw isAbort(error) ? new FailureError('restoreCancelled') : error;
  } finally {
    cancellations.delete(restoreId);
  }
}

async function restoreUnlessCancelled(request: IdentifiedRestore, signal: AbortSignal): Promise<void> {
  const { restoreId } = request;
  const { serverDir } = config();
  const archive = await findBackup(serverDir, request.backupPath, request.backupsRoot);
  const isBedrock = /^bedrock(_server)?$/i.test(String(request.serverType));
  const configFiles = isBedrock ? BEDROCK_CONFIG_FILES : JAVA_CONFIG_FILES;
  const leftOut = request.fullRestore === true ? [] : configFiles;

  let lastPhase: 'init' | 'stop_server_for_restore' | ExchangePhase = 'init';
  const enter = (phase: typeof lastPhase) => {
    lastPhase = phase;
    logDebug('[Backup][mc_server][restore]', { restoreId, phase });
  };
  const restore = async () => {
    throwIfAborted(signal);
    const { rights, manifest: text, world, worldsOnly } = await inspectArchive(archive);
    enter('stop_server_for_restore');
    try {
      await flushWorldForBackup();
      await stopServerAndWait();
    } finally {
      resumeAutosaveAfterBackup(); // for a game that could not be stopped
    }
    await endLeftoverGame();
    await endInterruptedRestore(serverDir);
    throwIfAborted(signal);
    // The user may have deleted the folder and restore it for that reason.
    const isNew = (await folderState(serverDir)) === 'deleted';
    if (isNew) await makeFolder(serverDir, { evenReserved: true });
    else await checkFolderExists(serverDir);
    await checkLinkedFolders(serverDir, rights.keys());
    const isWanted = (path: string) =>
      !leftOut.includes(path) &&
      path !== RESOURCE_PACK_COPY &&
      (worldsOnly?.some((folder) => path.startsWith(folder)) ?? true);
    const names = [...rights.keys()].filter((name) => isWanted(entryPath(name)));
    const manifest = parseManifest(text);
    const backup = { archive, rights, manifest, isWanted, signal };
    const played = worldAfterRestore(names, world, manifest?.world);
    const parts = await partsOf(serverDir, names, played);
    const missing = worldsOnly ? [] : await missingWorldFolders(names, serverDir, world);
    const note = {
      restoreId,
      levels: names.filter((name) => name.endsWith('/level.dat')),
      world: manifest?.world,
      content: manifest?.content,
      ...(worldsOnly && { isWorldAlone: true as const }),
    };
    const contents = parts.map((part): NewContent => {
      const { prefix, links } = part;
      return {
        folder: join(serverDir, prefix),
        isKept: isKeptIn(prefix, played),
        async fill(folder, keep) {
          await unpackBackup(backup, part, folder, isNew ? serverDir : undefined);
          if (prefix === '') await writeRestoreNote(folder, note);
          const absent = [...(manifest?.busy ?? []), ...missing].flatMap(
            (name) => pathInPart(name, part) ?? [],
          );
          const beside = worldsOnly ? await pathsOutside(worldsOnly, serverDir, prefix) : [];
          const unnamed = manifest?.names ? [] : await pathsWithoutName(join(serverDir, prefix));
          const linked = links.map((link) => `${link.slice(prefix.length)}/`);
          keep([...absent, ...beside, ...unnamed, ...linked].filter((path) => path !== RESTORED_CONTENT));
        },
      };
    });
    await recordingLinks(serverDir, restoreId, parts, () => exchangeFolders(contents, { enter, signal }));
    await completeRestore();
  };
  try {
    await runExclusively(() => serializeLifecycle(restore));
  } catch (error) {
    if (isAbort(error)) throw error;
    const details = { restoreId, lastPhase, message: messageOf(error), code: codeOf(error) };
    logError('[Backup][mc_server][restore] failed', details);
    throw error;
  }
}

/** Backups of earlier versions omit files whose names are not possible in an archive. */
async function pathsWithoutName(folder: string): Promise<readonly string[]> {
  const paths: string[] = [];
  if (!(await isThere(folder))) return paths;
  for await (const { name, kind, isChosen } of walkTree(folder, (path) => !canBeArchived(path))) {
    if (isChosen) paths.push(kind === 'file' ? name : `${name}/`);
  }
  return paths;
}

interface Backup extends Pick<BackupDirectory, 'rights'> {
  readonly archive: string;
  readonly manifest: BackupManifest | undefined;
  readonly isWanted: (path: string) => boolean;
  readonly signal: AbortSignal;
}

/** A new server folder gets the permissions of the archived one; an existing folder keeps its own. */
async function unpackBackup(
  { archive, rights, manifest, isWanted, signal }: Backup,
  part: ServerPart,
  folder: string,
  newServerDir: string | undefined,
): Promise<void> {
  const source = dirname(archive);
  const options = {
    signal,
    maxBytes: Number.POSITIVE_INFINITY, // a world may be mostly air and unpack to a thousand times the size of its archive
    rename(name: string) {
      const path = entryPath(name);
      return path !== BACKUP_MANIFEST_PATH && isWanted(path) ? pathInPart(path, part) : undefined;
    },
    attributes(path: string) {
      const name = part.prefix + path;
      // Both are unknown when another program made the archive.
      return { mode: rights.get(name) || undefined, times: timesOf(manifest?.files[name]) };
    },
  };
  const extract = (beginStep: BeginStep) =>
    extractZip(archive, folder, { ...options, onEntry: () => beginStep(source) });
  await withStepTimeout(source, extract, FILE_MS);
  for (const [name, mode] of Object.entries(manifest?.folders ?? {})) {
    if (!Number.isInteger(mode)) continue;
    const inner = name === TOP_FOLDER ? undefined : pathInPart(entryPath(name), part);
    const path = name === TOP_FOLDER ? newServerDir : inner && join(folder, inner);
    // The folder stays writable, because more files may follow.
    if (path) await chmod(path, (mode & 0o777) | 0o700).catch(ignoreMissing);
  }
  // Reversed, so that the contents of a folder are renamed before the folder.
  for (const [name, realName] of Object.entries(manifest?.names ?? {}).reverse()) {
    const inner = pathInPart(entryPath(name), part);
    if (inner && isNameAllowed(realName)) await giveName(join(folder, inner), realName);
  }
  await removeForgedFiles(folder, part.prefix);
  await flushTree(folder);
}

/** Looks at the files on the disk, because the archive's manifest has renamed some of them. */
async function removeForgedFiles(folder: string, prefix: string): Promise<void> {
  const forged: string[] = [];
  const isForged = (path: string) => isForgedInBackup(prefix + path);
  for await (const { name, isChosen } of walkTree(folder, isForged)) if (isChosen) forged.push(name);
  for (const name of forged) await removeTree(join(folder, name));
}

/** Whether this system allows such a file name. */
function isNameAllowed(name: unknown): name is string {
  if (typeof name !== 'string' || /[/\0]/.test(name) || ['', '.', '..'].includes(name)) return false;
  return process.platform === 'linux' || (process.platform === 'darwin' && !/\p{Surrogate}/u.test(name));
}

const giveName = (path: string, name: string): Promise<void> =>
  rename(path, join(dirname(path), name)).catch(ignoreMissing);

/** The folder is missing when this restore skipped all of its files. */
function ignoreMissing(error: unknown): void {
  if (codeOf(error) !== 'ENOENT') throw error;
}

function timesOf({ mtimeMs, atimeMs }: Partial<FileTimes> = {}): FileAttributes['times'] {
  return isTime(mtimeMs) ? [seconds(isTime(atimeMs) ? atimeMs : mtimeMs), seconds(mtimeMs)] : undefined;
}

const isTime = (value: unknown): value is number => Number.isFinite(value);
