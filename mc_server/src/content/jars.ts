import { readdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import type { PluginRow } from '#shared/types/prepare-request';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import { downloadToFolder, type OnStage } from '../jars';
import { fetchCurseForgeFile } from './curseforge';
import { curseForgeFileId, isFileName, type JarRow } from './rows';

/** Mods and plugins: the same work in two folders, with words of their own. */
export interface JarKind {
  readonly folder: 'mods' | 'plugins';
  readonly noun: 'mod' | 'plugin';
  readonly withoutFileId: string;
  readonly withoutUrl: (row: JarRow) => string;
}

export const MODS: JarKind = {
  folder: 'mods',
  noun: 'mod',
  withoutFileId: 'Missing or invalid CurseForge fileID',
  withoutUrl: () => 'Missing fileUrl for Modrinth mod',
};

export const PLUGINS: JarKind = {
  folder: 'plugins',
  noun: 'plugin',
  withoutFileId: 'Missing or invalid CurseForge fileID for plugin',
  withoutUrl: ({ name }) => `Plugin ${name} has no download URL`,
};

export const folderOf = ({ folder }: JarKind): string => join(config().serverDir, folder);

export interface InstallOptions {
  readonly onProgress?: OnStage;
  readonly signal?: AbortSignal;
  /** Called when a jar is in its place. */
  readonly onInstalled?: (fileName: string) => Promise<void>;
}

export async function installJar(
  kind: JarKind,
  row: JarRow,
  { onProgress = () => {}, signal, onInstalled }: InstallOptions = {},
): Promise<void> {
  const { fileName, fileUrl, sha512 } = row;
  if (!isFileName(fileName)) throw new Error('invalid fileName');
  const options = { signal, digests: { sha512 } };
  if (row.source === 'curseforge') {
    const fileId = curseForgeFileId(row);
    if (fileId === undefined) throw new Error(kind.withoutFileId);
    await fetchCurseForgeFile(
      { fileId, fileName, downloadUrl: fileUrl },
      folderOf(kind),
      onProgress,
      options,
    );
  } else {
    if (!fileUrl) throw new Error(kind.withoutUrl(row));
    await downloadToFolder(fileUrl, fileName, folderOf(kind), onProgress, options);
  }
  await recordFileWrite({ relPath: `${kind.folder}/${fileName}` });
  await onInstalled?.(fileName);
}

/** Installs one after another. Those that fail are told together at the end, and hold up no other. */
export async function installJars(
  kind: JarKind,
  rows: readonly JarRow[],
  options: InstallOptions,
): Promise<void> {
  const failures: string[] = [];
  for (const row of rows) {
    try {
      await installJar(kind, row ?? {}, options);
    } catch (error) {
      throwIfAborted(options.signal);
      failures.push(`${row?.fileName}: ${messageOf(error)}`);
    }
  }
  if (failures.length > 0) throw new Error([`Failed to install ${kind.noun}(s):`, ...failures].join('\n'));
}

/** Puts jars into `mods`, over those of the same name. */
export const installModJars = (rows: readonly JarRow[], onProgress?: OnStage, signal?: AbortSignal) =>
  installJars(MODS, rows, { onProgress, signal });

export const pluginJar = (plugin: PluginRow): JarRow => ({ ...plugin, source: plugin?.pluginSource });

/** Puts jars into `plugins`, over those of the same name. */
export const installPluginJars = (rows: readonly PluginRow[], onProgress?: OnStage, signal?: AbortSignal) =>
  installJars(PLUGINS, rows.map(pluginJar), { onProgress, signal });

/** Deletes a jar, also where it lies while it is switched off. */
export async function deleteJar(kind: JarKind, fileName: string): Promise<void> {
  const folder = folderOf(kind);
  const ends = await Promise.allSettled(
    [folder, `${folder}-disabled`].map((place) => unlink(join(place, fileName))),
  );
  const failures = ends.flatMap((end) => (end.status === 'rejected' ? [end.reason] : []));
  const failure = failures.find((error) => codeOf(error) !== 'ENOENT');
  if (failure || failures.length === ends.length) throw failure ?? failures[0];
}

export async function listJars(kind: JarKind): Promise<string[]> {
  const names = await readdir(folderOf(kind)).catch(() => []);
  return names.filter((name) => name.endsWith('.jar'));
}
