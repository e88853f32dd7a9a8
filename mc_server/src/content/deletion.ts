/*
 * Deletes single mods or all mods of the server's pack. Both ways return the deleted files
 * together with warnings, so a caller must read the warnings to learn of a failure. For a pack,
 * `readPackMods` supplies the paths from the archive, and each is checked against the mods folder
 * before it is deleted.
 */
import { unlink } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { messageOf } from '#node/errors';
import { ZipReader } from '#node/zip-reader';
import type { Deletion } from '#shared/types/control/content';
import { config } from '../configuration';
import { logWarn } from '../log';
import { deleteJar, folderOf, MODS } from './jars';

/** Deletes a mod. A file that cannot be deleted is reported in the result instead of thrown. */
export async function deleteModFile(fileName: string): Promise<Deletion> {
  try {
    await deleteJar(MODS, fileName);
    return { deletedFiles: [fileName], warnings: [] };
  } catch (error) {
    logWarn(`[Mods] ${fileName} cannot be deleted: ${messageOf(error)}`);
    return { deletedFiles: [], warnings: [`Could not delete ${fileName} from the mods folder`] };
  }
}

/** Deletes the mods of the pack that the server was created from. */
export async function deletePackMods(): Promise<Deletion> {
  let paths: readonly string[];
  try {
    paths = await readPackMods(join(config().serverDir, 'local.mrpack'));
  } catch (error) {
    logWarn(`[Mods] The server's pack cannot be read: ${messageOf(error)}`);
    const unread = 'Could not parse modpack file list — files in the mods folder may need manual removal';
    return { deletedFiles: [], warnings: [unread] };
  }
  const deletedFiles: string[] = [];
  const warnings: string[] = [];
  for (const path of paths) {
    try {
      const file = join(config().serverDir, path);
      // `join` resolves `..`, so `mods/../server.jar` has become a path outside the folder by now.
      // The separator at the end keeps out neighbours whose names merely begin alike, such as
      // `mods-disabled`.
      if (!file.startsWith(folderOf(MODS) + sep)) throw new Error('The file is outside the mods folder');
      await unlink(file);
      deletedFiles.push(path);
    } catch {
      warnings.push(`Could not delete ${path} — may need manual removal`);
    }
  }
  return {
    deletedFiles,
    warnings: [...warnings, 'Some files outside the mods folder may require manual removal'],
  };
}

async function readPackMods(pack: string): Promise<readonly string[]> {
  const zip = await ZipReader.open(pack);
  try {
    const index = zip.entries.find(({ path }) => path === 'modrinth.index.json');
    if (!index) throw new Error('The pack has no modrinth.index.json');
    const { files = [] } = JSON.parse((await zip.read(index)).toString('utf8')) as {
      readonly files?: readonly { readonly path: string }[];
    };
    // Looks only at the beginning of the text, so a path with `..` can still pass. The caller has
    // to check where it leads.
    return files.flatMap(({ path }) => (path.startsWith('mods/') ? [path] : []));
  } finally {
    await zip.close();
  }
}
