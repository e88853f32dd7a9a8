import { existsSync } from 'node:fs';
import { readdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import { isJar } from '#shared/rules/file-names';
import { isLoaderApi } from '#shared/rules/loader-apis';
import type { Failure } from '#shared/texts/failures';
import type { InstalledJar, MissingJar } from '#shared/types/content-record';
import type { JarRow } from '#shared/types/control/content';
import type { PluginRow } from '#shared/types/prepare-request';
import { config } from '../configuration';
import { recordFileWrite } from '../files';
import {
  deleteInstalledJar,
  downloadToFolder,
  type FetchOptions,
  type FindReplacedJars,
  type OnStage,
  putInstalledJar,
  putInstalledJars,
  readInstalledJars,
} from '../jars';
import { fetchCurseForgeFile, needsBrowser } from './curseforge';
import { downloadJarTo, moveJarFile } from './download-jar';
import { curseForgeFileId, isFileName } from './rows';

/** Mods and plugins are handled alike, but have their own folders and texts. */
export interface JarKind {
  readonly folder: 'mods' | 'plugins';
  readonly noun: 'mod' | 'plugin';
  readonly installing: 'installingMods' | 'installingPlugins';
  readonly withoutFileId: string;
  readonly withoutUrl: (row: JarRow) => string;
}

export const MODS: JarKind = {
  folder: 'mods',
  noun: 'mod',
  installing: 'installingMods',
  withoutFileId: 'Missing or invalid CurseForge fileID',
  withoutUrl: () => 'Missing fileUrl for Modrinth mod',
};

export const PLUGINS: JarKind = {
  folder: 'plugins',
  noun: 'plugin',
  installing: 'installingPlugins',
  withoutFileId: 'Missing or invalid CurseForge fileID for plugin',
  withoutUrl: ({ name }) => `Plugin ${name} has no download URL`,
};

export const folderOf = ({ folder }: JarKind): string => join(config().serverDir, folder);

/** The folder of disabled jars. */
export const disabledFolderOf = (kind: JarKind): string => `${folderOf(kind)}-disabled`;

export interface InstallOptions {
  readonly onProgress?: OnStage;
  readonly signal?: AbortSignal;
  /** True when the jar is installed for the server's own list. */
  readonly isListed?: boolean;
}

const text = (value: unknown): string | undefined => String(value ?? '').trim() || undefined;

/** Installs one jar as enabled or disabled, replaces the jars that `findReplaced` returns, and records the change. */
export async function putJar(
  kind: JarKind,
  row: JarRow,
  findReplaced: FindReplacedJars,
  { onProgress = () => {}, signal, isListed }: InstallOptions = {},
): Promise<void> {
  const { fileName, sha512 } = row;
  if (!isFileName(fileName)) throw new Error('invalid fileName');
  const path = `${kind.folder}/${fileName}`;
  const jar = {
    path,
    source: row.source ?? 'modrinth',
    projectId: text(row.projectId),
    versionId: text(row.versionId ?? row.fileID),
    gameVersion: text(row.gameVersion),
    isListed,
  };
  const fetch = fetcherOf(kind, { ...row, fileName }, onProgress, { signal, digests: { sha512 } });
  const folder = row.enabled === false ? disabledFolderOf(kind) : folderOf(kind);
  await downloadJarTo(fileName, folder, fetch, (file, put) => putInstalledJar(jar, file, put, findReplaced));
  await recordFileWrite({ relPath: path });
}

/** Downloads a jar and discards it. Throws when its installation would fail. */
export async function tryDownload(kind: JarKind, row: JarRow, signal?: AbortSignal): Promise<void> {
  const { fileName, sha512 } = row;
  if (!isFileName(fileName)) throw new Error('invalid fileName');
  const fetch = fetcherOf(kind, { ...row, fileName }, () => {}, { signal, digests: { sha512 } });
  await downloadJarTo(fileName, folderOf(kind), fetch, async () => {});
}

/** Returns the download function for the file of a row. Throws when the row has no source. */
function fetcherOf(
  kind: JarKind,
  row: JarRow & { readonly fileName: string },
  onProgress: OnStage,
  options: FetchOptions,
): (folder: string) => Promise<unknown> {
  const { fileName, fileUrl } = row;
  if (row.source === 'curseforge') {
    const fileId = curseForgeFileId(row);
    if (fileId === undefined) throw new Error(kind.withoutFileId);
    const file = { fileId, fileName, downloadUrl: fileUrl };
    return (folder) => fetchCurseForgeFile(file, folder, onProgress, options);
  }
  if (!fileUrl) throw new Error(kind.withoutUrl(row));
  return (folder) => downloadToFolder(fileUrl, fileName, folder, onProgress, options);
}

export const isSameProject = (
  jar: InstalledJar,
  { source, projectId }: Pick<InstalledJar, 'source' | 'projectId'>,
): boolean =>
  projectId !== undefined &&
  jar.source === source &&
  jar.projectId?.toLowerCase() === projectId.toLowerCase();

/**
 * Whether a new jar may replace an installed one: another build of the project, or an API library for another game
 * version. Quilt's library and Fabric's succeed each other.
 */
export const isFormerBuild = (jar: InstalledJar, installed: InstalledJar): boolean =>
  isSameProject(jar, installed) ||
  (isLoaderApi(jar) && isLoaderApi(installed) && jar.gameVersion !== installed.gameVersion);

/**
 * The installed builds that a new one replaces, since loaders may refuse to start with two builds of a mod. Files
 * that the user has added or changed are never replaced.
 */
export function olderBuilds(
  installed: InstalledJar,
  installedJars: readonly InstalledJar[],
): readonly InstalledJar[] {
  const folderOfJar = ({ path }: InstalledJar) => path.split('/', 1)[0];
  const [modId] = installed.modIds ?? [];
  return installedJars.filter((jar) => {
    const isSameFile = jar.path.toLowerCase() === installed.path.toLowerCase();
    const isBuild = isFormerBuild(jar, installed) || (modId !== undefined && jar.modIds?.[0] === modId);
    return !isSameFile && isBuild && folderOfJar(jar) === folderOfJar(installed);
  });
}

/**
 * Calls `put` to move the jars of an unpacked modpack into the server folder, and removes older builds of the same
 * mods. Disabled mods stay disabled. `paths` are relative, and the same in the pack and in the server folder.
 */
export async function putModpackJars(
  pack: string,
  paths: readonly string[],
  put: () => Promise<void>,
): Promise<void> {
  const installed = await readInstalledJars();
  const earlier = installed.filter(({ path }) => !paths.includes(path));
  const disabledPath = (path: string) => path.replace('/', '-disabled/');
  const isInServer = (path: string) => existsSync(join(config().serverDir, path));
  const isDisabled = (path: string) => isInServer(disabledPath(path)) && !isInServer(path);
  const disabled = new Set<string>();
  const findReplaced = (jar: InstalledJar) => {
    const older = olderBuilds(jar, earlier);
    if ([jar, ...older].some(({ path }) => isDisabled(path))) disabled.add(jar.path);
    return older;
  };
  const putAll = async () => {
    for (const path of disabled) await moveJarFile(join(pack, path), join(pack, disabledPath(path)));
    await put();
  };
  await putInstalledJars(
    paths.map((path) => ({ path, source: 'pack' })),
    pack,
    putAll,
    findReplaced,
  );
}

/** Matches Node's messages about local errors, such as "ENOSPC: no space left on device". */
const OF_DISK = /\bE[A-Z]{3,}: /;
const DISK_FULL = /\b(?:ENOSPC|EDQUOT): /;

/** Some of the requested jars could not be downloaded. The others are installed. */
export class MissingJars extends Error {
  /** Undefined when the message says more: the host can still download a jar, or a file cannot be written. */
  readonly failure?: Failure;

  constructor(
    kind: JarKind,
    readonly jars: readonly MissingJar[],
    reasons: readonly string[],
    refusal?: Failure,
    isForBrowser = false,
  ) {
    super([`Failed to install ${kind.noun}(s):`, ...reasons].join('\n'));
    const isDiskFull = reasons.some((reason) => DISK_FULL.test(reason));
    this.failure = isDiskFull ? { code: 'diskFull', values: {} } : refusal;
    if (refusal || isForBrowser || reasons.some((reason) => OF_DISK.test(reason))) return;
    this.failure = {
      code: 'contentNotDownloaded',
      values: { names: jars.map(({ name }) => name).join(', ') },
    };
  }
}

/** Failures of jars that are available but must not be installed. */
const REFUSALS: readonly string[] = [
  'sameContentThere',
  'fileNameTaken',
] satisfies readonly Failure['code'][];

/** Installs one row after another. Failed rows do not stop the others and are reported together at the end. */
export async function installEach(
  kind: JarKind,
  rows: readonly JarRow[],
  install: (row: JarRow) => Promise<unknown>,
  signal?: AbortSignal,
): Promise<void> {
  const missing: MissingJar[] = [];
  const reasons: string[] = [];
  let refusal: Failure | undefined;
  let isForBrowser = false;
  for (const row of rows) {
    try {
      await install(row ?? {});
    } catch (error) {
      throwIfAborted(signal);
      const failure = knownFailureOf(error);
      if (failure && REFUSALS.includes(failure.code)) refusal ??= failure;
      isForBrowser ||= needsBrowser(error);
      const fileName = String(row?.fileName);
      missing.push({
        kind: kind.noun,
        name: row?.name || fileName,
        fileName,
        projectId: text(row?.projectId),
      });
      reasons.push(`${fileName}: ${messageOf(error)}`);
    }
  }
  if (missing.length > 0) throw new MissingJars(kind, missing, reasons, refusal, isForBrowser);
}

export const pluginJar = (plugin: PluginRow): JarRow => ({ ...plugin, source: plugin?.pluginSource });

/** Deletes an enabled or disabled jar. */
export const deleteJar = (kind: JarKind, fileName: string): Promise<void> =>
  deleteInstalledJar(`${kind.folder}/${fileName}`, async () => {
    const ends = await Promise.allSettled(
      [folderOf(kind), disabledFolderOf(kind)].map((place) => unlink(join(place, fileName))),
    );
    const failures = ends.flatMap((end) => (end.status === 'rejected' ? [end.reason] : []));
    const failure = failures.find((error) => codeOf(error) !== 'ENOENT');
    if (failure || failures.length === ends.length) throw failure ?? failures[0];
  });

/** The enabled jars. Most loaders ignore names that end in ".JAR". */
export async function listJars(kind: JarKind): Promise<string[]> {
  const names = await readdir(folderOf(kind)).catch(() => []);
  return names.filter((name) => isJar(name) && name.endsWith('.jar'));
}
