import { join } from 'node:path';
import { abortable } from '#node/cancellation';
import { download } from '#node/download';
import { FailureError } from '#node/failure';
import { HttpError } from '#node/http';
import { catalogueVersion, loadersFor, primaryFileOf } from '#shared/rules/catalogue-records';
import { escapeRegex } from '#shared/rules/escape-regex';
import type { ModrinthFile, ModrinthVersion } from '#shared/types/contract/content/modrinth';
import type { RequiredModRow } from '#shared/types/server-record';
import { type CfContentFile, modrinthGet } from '../../content/catalogues';
import { fetchCurseForgeFile } from './curseforge-file';
import { getMinecraftDir, getVezorIvariveDir } from './folders';
import { findJarCaseInsensitive, jarsIn, normalizeJarFileName } from './jar-names';
import { isWholeArchive } from './whole-archive';

/** The jar of a required mod on this computer. */
export interface FoundJar {
  readonly fileName: string;
  readonly path: string;
}

/** The server that an instance's mods must fit. */
export interface ModsWanted {
  /** The name that players know. */
  readonly serverName: string;
  readonly gameVersion: string;
  readonly loader: string;
  /** The server's folder, if the server is on this computer. */
  readonly serverPath?: string;
}

/** Folders that may contain jars of the player or the server. The player is told to put missing jars into the first. */
export const getOwnJarFolders = ({
  serverPath,
}: Pick<ModsWanted, 'serverPath'>): readonly [string, ...string[]] => [
  join(getVezorIvariveDir(), 'mods'),
  ...(serverPath ? [join(serverPath, 'mods')] : []),
];

/**
 * Downloads are shared by all servers and stored by their catalogue id, so that the file names of one
 * server cannot affect another.
 */
const getCacheFolder = (source: 'modrinth' | 'curseforge', id: string | number): string =>
  join(getVezorIvariveDir(), 'client-mods', `${source}-${id}`);

async function findIn(folder: string, name?: string): Promise<FoundJar | undefined> {
  const fileName = name ? await findJarCaseInsensitive(folder, name) : (await jarsIn(folder))[0];
  return fileName ? { fileName, path: join(folder, fileName) } : undefined;
}

/** A jar in the cache. A damaged one counts as missing and is downloaded again. */
async function findCached(folder: string, name?: string): Promise<FoundJar | undefined> {
  const jar = await findIn(folder, name);
  return jar && (await isWholeArchive(jar.path)) ? jar : undefined;
}

/** Ids become part of paths and addresses. */
export const isCatalogueId = (id: string | undefined): id is string => /^[\w-]{1,64}$/.test(id ?? '');

export const isModrinthSource = (source: string | undefined): boolean =>
  source?.trim().toLowerCase() === 'modrinth';

/** The version that a row requires; undefined for the newest. */
function pinnedVersion({ modVersion, versionId }: Partial<RequiredModRow>): string | undefined {
  const named = [modVersion?.trim(), versionId?.trim()].filter(Boolean);
  // A version number is unique only within its project. The id is preferred, because it needs no request to
  // the catalogue.
  return named[0]?.toLowerCase() === 'latest' ? undefined : named.at(-1);
}

async function fetchVersion(id: string): Promise<ModrinthVersion | undefined> {
  try {
    return (await modrinthGet(`version/${id}`)) as ModrinthVersion | undefined;
  } catch (error) {
    if (error instanceof HttpError && error.status === 404) return undefined;
    throw error;
  }
}

/** The versions that match a row, the best match first, then the newest. */
async function versionsOf(row: RequiredModRow, game: ModsWanted): Promise<readonly ModrinthVersion[]> {
  const pinned = pinnedVersion(row);
  const exact = isCatalogueId(pinned) ? await fetchVersion(pinned) : undefined;
  if (exact) return [exact];
  const project = row.id?.trim() || row.projectId?.trim() || row.name?.trim() || '';
  const version = catalogueVersion(row.mcVersion || game.gameVersion);
  const listed = await modrinthGet(`project/${encodeURIComponent(project)}/version`, {
    loaders: loadersFor(game.loader),
    game_versions: [version],
    include_changelog: 'false',
  });
  const versions = Array.isArray(listed) ? (listed as readonly ModrinthVersion[]) : [];
  if (versions.length === 0) {
    throw new FailureError('clientModWithoutVersions', { project, version, loader: game.loader });
  }
  if (!pinned) return versions;
  const numbered = versions.filter(({ id, version_number }) => id === pinned || version_number === pinned);
  // The name "Lamps 1.2.5" does not stand for version 1.2.
  const isInName = new RegExp(`(?<![\\d.])${escapeRegex(pinned)}(?!\\.?\\d)`);
  return [...numbered, ...versions.filter(({ name }) => isInName.test(name ?? ''))];
}

/** The file that matches a row. For a chosen version, its file name must match too. */
function findFileIn(row: RequiredModRow, versions: readonly ModrinthVersion[]) {
  const name = normalizeJarFileName(row.fileName);
  const mayDiffer = !pinnedVersion(row) || !name;
  for (const version of versions) {
    const named = version.files?.find(({ filename }) => normalizeJarFileName(filename) === name && name);
    const file: ModrinthFile | undefined = named ?? (mayDiffer ? primaryFileOf(version) : undefined);
    const fileName = normalizeJarFileName(file?.filename);
    if (file?.url && fileName && isCatalogueId(version.id)) return { id: version.id, file, fileName };
  }
  return undefined;
}

/** Replaces the error for a file that Modrinth has deleted; other errors stay unchanged. */
export const explainDeletedFile = (name: string, error: unknown): unknown =>
  error instanceof HttpError && [404, 410].includes(error.status)
    ? new FailureError('clientModGone', { name }, { cause: error })
    : error;

/** A mod from Modrinth. Works offline if it was downloaded before. */
export async function resolveRequiredModrinthMod(
  row: RequiredModRow,
  game: ModsWanted,
  signal: AbortSignal,
): Promise<FoundJar> {
  const pinned = pinnedVersion(row);
  const name = normalizeJarFileName(row.fileName);
  const cached =
    isCatalogueId(pinned) && name ? await findCached(getCacheFolder('modrinth', pinned), name) : undefined;
  if (cached) return cached;
  return fetchModrinthMod(row, game, signal).catch((error) => {
    throw explainDeletedFile(row.name || row.id, error);
  });
}

async function fetchModrinthMod(
  row: RequiredModRow,
  game: ModsWanted,
  signal: AbortSignal,
): Promise<FoundJar> {
  const build = findFileIn(row, await abortable(versionsOf(row, game), signal));
  if (!build) {
    const version = row.mcVersion || game.gameVersion;
    throw new FailureError('clientModWithoutFile', { project: row.name, version, loader: game.loader });
  }
  const { id, file, fileName } = build;
  const folder = getCacheFolder('modrinth', id);
  const before = await findCached(folder, fileName);
  if (before) return before;
  const path = join(folder, fileName);
  const { sha512, sha1 } = file.hashes ?? {};
  await download(file.url, path, { digests: { sha512, sha1 }, size: file.size || undefined, signal });
  return { fileName, path };
}

/** The CurseForge file id of a row; undefined for rows of other sources. */
export function curseForgeFileId({ source, fileID, versionId }: RequiredModRow): number | undefined {
  const id = Number(fileID || versionId);
  const isThere = source?.trim().toLowerCase() === 'curseforge' && Number.isSafeInteger(id) && id > 0;
  return isThere ? id : undefined;
}

/**
 * A mod from CurseForge; undefined if CurseForge does not have it. `records` loads the details of all
 * required files, and is called only when a file is missing.
 */
export async function findCurseForgeMod(
  row: RequiredModRow,
  fileId: number,
  records: () => Promise<ReadonlyMap<number, CfContentFile>>,
  game: ModsWanted,
  signal: AbortSignal,
): Promise<FoundJar | undefined> {
  const folder = getCacheFolder('curseforge', fileId);
  const cached = await findCached(folder);
  if (cached) return cached;
  const file = (await abortable(records(), signal)).get(fileId);
  const fileName = normalizeJarFileName(file?.fileName);
  if (!file || !fileName) return undefined;
  const path = join(folder, fileName);
  const how = { type: 'mod', label: row.name, target: path, folders: getOwnJarFolders(game) } as const;
  if (await fetchCurseForgeFile(file, how, signal)) return { fileName, path };
  throw new FailureError('clientModNotFetched', { name: row.name || fileName });
}

/**
 * Searches this computer for a mod that no catalogue has. The player may have received it from the server's owner, or
 * use it on another server.
 */
export async function findOwnJar(row: RequiredModRow, game: ModsWanted): Promise<FoundJar> {
  const name = normalizeJarFileName(row.fileName);
  const folders = getOwnJarFolders(game);
  for (const folder of name ? [...folders, join(getMinecraftDir(), 'mods')] : []) {
    const jar = await findIn(folder, name);
    if (jar) return jar;
  }
  const hint = name ? `(by filename) (${name})` : '(missing fileName)';
  throw new FailureError('clientModMissing', {
    server: game.serverName,
    name: row.name || name || 'unknown',
    folder: folders[0],
    hint,
  });
}
