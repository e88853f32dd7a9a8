/*
 * Turns CurseForge's manifest into files that an instance can install. The manifest gives only
 * ids, so names, sizes and digests come from the catalogue, and the folder follows from the name.
 * The listing works without the pack's own archive download, which `curseForgePack` adds.
 */
import { join } from 'node:path';
import { entryPath } from '#node/archive';
import { abortable } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { RequiredModRow } from '#shared/types/server-record';
import { type CfContentFile, fetchCfFiles } from '../../content/catalogues';
import { fetchCurseForgeFile } from './curseforge-file';
import { getVezorIvariveDir } from './folders';
import { curseForgeFileId, getOwnJarFolders, type ModsWanted } from './found-jars';
import { type ClientPack, contentOfFolder, type ListedPackFile } from './pack-kind';

/** The instance folder for a file that a manifest lists only by its id. */
export function cfManifestFileInstanceSubdir(fileName: string): string {
  // For example, `Lamps.jar` goes to `mods` and `Glow Shader.zip` to `shaderpacks`; whatever
  // matches neither rule goes to `resourcepacks`.
  const name = fileName.trim();
  if (/\.jar$/i.test(name)) return 'mods';
  return /\.zip$/i.test(name) && /\bshader\b|shaderpack/i.test(name) ? 'shaderpacks' : 'resourcepacks';
}

/**
 * The name becomes part of a path, so an empty name, `.`, `..` and names with separators or a null
 * character are refused.
 */
const isPlain = (name: string) => !/^\.{0,2}$|[/\\\0]/.test(name);

function packFileOf(file: CfContentFile, folders: readonly string[]): ListedPackFile {
  const name = file.fileName.trim();
  return {
    path: `${cfManifestFileInstanceSubdir(name)}/${name}`,
    size: file.size,
    digests: file.digests,
    // Nothing is downloaded while listing; the installer calls this for missing files only.
    fetch: (target, signal) =>
      fetchCurseForgeFile(file, { type: 'mod', label: name, target, folders }, signal),
  };
}

/** How a CurseForge pack lists its content, wherever the archive comes from. */
export const curseForgeContent = (game: ModsWanted): Pick<ClientPack, 'filesOf' | 'overridesOf'> => ({
  async filesOf({ files }, signal) {
    if (!Array.isArray(files)) throw new FailureError('packDamaged');
    // `Object` turns a null entry into an empty object, so its id becomes NaN and reading it does
    // not throw.
    const ids = files.map((file) => Number(Object(file).fileID));
    const records = await abortable(fetchCfFiles(ids), signal);
    // Files that are gone are only logged, and the rest of the pack is still installed.
    const gone = ids.filter((id) => !records.has(id));
    if (gone.length > 0) console.warn('[CF pack] CurseForge no longer has the files', gone.join(', '));
    const folders = getOwnJarFolders(game);
    return [...records.values()]
      .filter(({ fileName }) => isPlain(fileName.trim()))
      .map((file) => packFileOf(file, folders));
  },
  overridesOf: ({ overrides }) => [
    contentOfFolder(typeof overrides === 'string' && overrides ? entryPath(overrides) : 'overrides'),
  ],
});

export function curseForgePack(row: RequiredModRow, game: ModsWanted, onStage: OnStage): ClientPack {
  // Checked before the instance is touched, since the pack is chosen first.
  const fileId = curseForgeFileId(row);
  if (fileId === undefined) throw new FailureError('clientPackWithoutFileId');
  return {
    ...curseForgeContent(game),
    id: String(fileId),
    recordName: 'manifest.json',
    archive: join(getVezorIvariveDir(), 'modpack-cache', `curseforge-${fileId}.zip`),
    async fetchArchive(target, signal) {
      onStage(stageOf('preparingClientCfPack', { fileId, projectId: row.projectId || '—' }));
      const file = (await abortable(fetchCfFiles([fileId]), signal)).get(fileId);
      const isHere =
        file && (await fetchCurseForgeFile(file, { type: 'modpack', label: row.name, target }, signal));
      // Reached both when CurseForge has no such file and when the player did not download it.
      if (!isHere) throw new FailureError('clientPackByHand');
    },
  };
}
