import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { RESTORED_CONTENT } from '#node/backup-files';
import { codeOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';
import type { RestoredContent } from '#shared/types/control/backups';
import { config } from '../configuration';
import { updateServerProperties } from '../files';
import { readInstalledJars, unlistInstalledJars } from '../jars';
import { worldAfterRestore, worldNameOf } from './world';

/** What remains to be done when the restored folder is in place. */
interface RestoreNote extends Pick<RestoredContent, 'restoreId' | 'isWorldAlone' | 'content'> {
  /** The archived `level.dat` files. */
  readonly levels: readonly string[];
  /** The world that the server used at the time of the backup. */
  readonly world?: string;
}

/** Writes the note into the new folder before the exchange, so that no crash can separate them. */
export const writeRestoreNote = (folder: string, note: RestoreNote): Promise<void> =>
  replaceFile(join(folder, RESTORED_CONTENT), JSON.stringify(note));

export async function readRestoreNote(): Promise<RestoreNote | undefined> {
  try {
    return JSON.parse(await readFile(join(config().serverDir, RESTORED_CONTENT), 'utf8'));
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || error instanceof SyntaxError) return undefined;
    throw error;
  }
}

/**
 * Completes the last restore and returns its content. May be repeated, and returns undefined once the host has deleted
 * the note.
 */
export async function completeRestore(): Promise<RestoredContent | undefined> {
  const note = await readRestoreNote();
  if (!note) return undefined;
  const { restoreId, isWorldAlone, content } = note;
  if (isWorldAlone) return { restoreId, isWorldAlone };
  await selectWorldOf(note);
  // The record may no longer list the restored jars, and the next start would delete them.
  if (!content) await unlistInstalledJars();
  return { restoreId, program: await findProgram(), content };
}

/** Backups exclude the settings, which may name a world that was created later. */
async function selectWorldOf({ levels, world }: RestoreNote): Promise<void> {
  const present = await worldNameOf(config().serverDir);
  const played = worldAfterRestore(levels, present, world);
  if (played !== present) await updateServerProperties({ 'level-name': played });
}

/** The server program according to the restored record of jars. The user may have replaced the jar itself. */
async function findProgram(): Promise<RestoredContent['program']> {
  const jar = (await readInstalledJars().catch(() => [])).find(({ path }) => path === 'server.jar');
  if (!jar?.gameVersion) return undefined;
  const { source, gameVersion, versionId } = jar;
  return { serverType: source, version: gameVersion, build: Number(versionId) || undefined };
}
