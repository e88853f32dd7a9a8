import { randomUUID } from 'node:crypto';
import { chmod, type FileHandle, mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';
import { entryPath, extractZip } from '#node/archive';
import { flush, seconds } from '#node/durable';
import { codeOf, messageOf } from '#node/errors';
import {
  type ExchangePhase,
  endInterruptedExchanges,
  exchangeFolders,
  type NewContent,
} from '#node/folders/exchange';
import type { RestoreRequest } from '#shared/types/control/backups';
import { config } from '../configuration';
import { endLeftoverGame, isServerRunning, serializeLifecycle, stopServerAndWait } from '../game';
import { logDebug, logError } from '../log';
import { alone } from './create';
import { readBackupDirectory } from './directory';
import { isKept } from './exclusions';
import { BACKUP_MANIFEST_PATH, type FileTimes, parseManifest, TOP_FOLDER } from './manifest';
import { findBackup } from './places';
import { flushWorldForBackup } from './save-barrier';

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

/**
 * Gives the server folder the content of a backup; what no backup holds stays. A running game is stopped first and not
 * started again. After a failure the folder is as it was.
 */
export async function restoreBackupArchive(request: RestoreRequest): Promise<void> {
  const { serverDir } = config();
  const archive = await findBackup(serverDir, request.backupPath, request.backupsRoot);
  const isBedrock = /^bedrock(_server)?$/i.test(String(request.serverType));
  const configFiles = isBedrock ? BEDROCK_CONFIG_FILES : JAVA_CONFIG_FILES;
  const leftOut = request.fullRestore === true ? [] : configFiles;

  const restoreId = randomUUID();
  let lastPhase: 'init' | 'stop_server_for_restore' | ExchangePhase = 'init';
  const enter = (phase: typeof lastPhase) => {
    lastPhase = phase;
    logDebug('[Backup][mc_server][restore]', { restoreId, phase });
  };
  const restore = async () => {
    enter('stop_server_for_restore');
    if (isServerRunning()) await flushWorldForBackup();
    await stopServerAndWait();
    await endLeftoverGame();
    await endInterruptedExchanges(serverDir, { isKept });
    // Somebody may have deleted it, and that is why they are here.
    const isNew = (await mkdir(serverDir, { recursive: true })) !== undefined;
    const exchange: NewContent = {
      folder: serverDir,
      fill: async (folder, keep) =>
        keep(await unpackBackup(archive, folder, leftOut, isNew ? serverDir : undefined)),
    };
    await exchangeFolders([exchange], { isKept, enter });
  };
  try {
    await alone(() => serializeLifecycle(restore));
  } catch (error) {
    const details = { restoreId, lastPhase, message: messageOf(error), code: codeOf(error) };
    logError('[Backup][mc_server][restore] failed', details);
    throw error;
  }
}

/**
 * Returns the files that could not be read when the backup was made. A server folder that is new gets the rights that the
 * old one had; one that is there keeps its own.
 */
async function unpackBackup(
  archive: string,
  folder: string,
  leftOut: readonly string[],
  newServerDir: string | undefined,
): Promise<readonly string[]> {
  const { rights, manifest: text = '' } = await readBackupDirectory(archive);
  const manifest = parseManifest(text);
  await extractZip(archive, folder, {
    maxBytes: Number.POSITIVE_INFINITY, // a world may be mostly air, and then unpacks to a thousand times its archive
    filter: ({ path }) => path !== BACKUP_MANIFEST_PATH && !leftOut.includes(path),
    async onEntry({ path, isFolder }) {
      if (isFolder) return;
      const file = await open(join(folder, path), 'r+');
      try {
        await applyTimes(file, manifest?.files[path]);
        await flush(file);
        const mode = rights.get(path);
        if (mode) await file.chmod(mode); // unknown when the archive was made elsewhere
      } finally {
        await file.close();
      }
    },
  });
  for (const [name, mode] of Object.entries(manifest?.folders ?? {})) {
    if (!Number.isInteger(mode)) continue;
    const path = name === TOP_FOLDER ? newServerDir : join(folder, entryPath(name));
    // Something may still have to be put into it.
    if (path) await chmod(path, (mode & 0o777) | 0o700).catch(unlessGone);
  }
  return manifest?.busy ?? [];
}

/** All that was in the folder may be left out of this restore. */
function unlessGone(error: unknown): void {
  if (codeOf(error) !== 'ENOENT') throw error;
}

async function applyTimes(file: FileHandle, times: Partial<FileTimes> = {}): Promise<void> {
  const { mtimeMs, atimeMs } = times;
  if (!isTime(mtimeMs)) return;
  await file.utimes(seconds(isTime(atimeMs) ? atimeMs : mtimeMs), seconds(mtimeMs));
}

const isTime = (value: unknown): value is number => Number.isFinite(value);
