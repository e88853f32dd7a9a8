import { join } from 'node:path';
import { abortable } from '#node/cancellation';
import { download } from '#node/download';
import { FailureError } from '#node/failure';
import { HttpError } from '#node/http';
import { catalogueVersion, loadersFor, primaryFileOf } from '#shared/rules/catalogue-records';
import type { ModrinthFile, ModrinthVersion } from '#shared/types/contract/content/modrinth';
import type { RequiredModRow } from '#shared/types/server-record';
import { type CfContentFile, modrinthGet } from '../../content/catalogues';
import { fetchCurseForgeFile } from './curseforge-file';
import { getMinecraftDir, getVezorIvariveDir } from './folders';
import { findJarCaseInsensitive, jarsIn, normalizeJarFileName } from './jar-names';
import { isWholeArchive } from './whole-archive';

/** A mod of a server, on this computer. */
export interface FoundJar {
  readonly fileName: string;
  readonly path: string;
}

export interface ModsWanted {
  /** As people know it. */
  readonly serverName: string;
  readonly gameVersion: string;
  readonly loader: string;
  /** The folder of the server, where it is one of this computer. */
  readonly serverPath?: string;
}

/** Where jars may lie that the player has, or the server: the first is where players are told to put theirs. */
export const ownPlaces = ({ serverPath }: Pick<ModsWanted, 'serverPath'>): readonly [string, ...string[]] => [
  join(getVezorIvariveDir(), 'mods'),
  ...(serverPath ? [join(serverPath, 'mods')] : []),
];

/**
 * What catalogues have is kept for all servers, each file under its number there: what one server names its mods never
 * decides what another one gets.
 */
const cacheOf = (source: 'modrinth' | 'curseforge', id: string | number): string =>
  join(getVezorIvariveDir(), 'client-mods', `${source}-${id}`);

async function findIn(folder: string, name?: string): Promise<FoundJar | undefined> {
  const fileName = name ? await findJarCaseInsensitive(folder, name) : (await jarsIn(folder))[0];
  return fileName ? { fileName, path: join(folder, fileName) } : undefined;
}

/** A jar of the cache. One that is damaged counts as missing, and is fetched again. */
async function findKept(folder: string, name?: string): Promise<FoundJar | undefined> {
  const found = await findIn(folder, name);
  return found && (await isWholeArchive(found.path)) ? found : undefined;
}

/** Ids go into paths and addresses. */
export const isCatalogueId = (id: string | undefined): id is string => /^[\w-]{1,64}$/.test(id ?? '');

export const isModrinthSource = (source: string | undefined): boolean =>
  source?.trim().toLowerCase() === 'modrinth';

/** The version that a row insists on; undefined for the newest. */
function pinnedVersion({ modVersion, versionId }: Partial<RequiredModRow>): string | undefined {
  const named = [modVersion?.trim(), versionId?.trim()].filter(Boolean);
  // The number of a version names it only within its project; its id does without asking the catalogue.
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

/** The versions that a row may mean, the newest first. */
async function versionsOf(row: RequiredModRow, wanted: ModsWanted): Promise<readonly ModrinthVersion[]> {
  const pinned = pinnedVersion(row);
  const exact = isCatalogueId(pinned) ? await fetchVersion(pinned) : undefined;
  if (exact) return [exact];
  const project = row.id?.trim() || row.projectId?.trim() || row.name?.trim() || '';
  const version = catalogueVersion(row.mcVersion || wanted.gameVersion);
  const listed = await modrinthGet(`project/${encodeURIComponent(project)}/version`, {
    loaders: loadersFor(wanted.loader),
    game_versions: [version],
    include_changelog: 'false',
  });
  const versions = Array.isArray(listed) ? (listed as readonly ModrinthVersion[]) : [];
  if (versions.length === 0) {
    throw new FailureError('clientModWithoutVersions', { project, version, loader: wanted.loader });
  }
  return pinned
    ? versions.filter(
        ({ id, name, version_number }) =>
          id === pinned || version_number === pinned || name?.includes(pinned) === true,
      )
    : versions;
}

/** The file that a row means. A version that was chosen has it under the name that was chosen with it. */
function fileAmong(row: RequiredModRow, versions: readonly ModrinthVersion[]) {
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

/** What to say of something that Modrinth had once; other errors stay as they are. */
export const tellingGone = (name: string, error: unknown): unknown =>
  error instanceof HttpError && [404, 410].includes(error.status)
    ? new FailureError('clientModGone', { name }, { cause: error })
    : error;

/** A mod that Modrinth has. Asks nobody when it is here already. */
export async function resolveRequiredModrinthMod(
  row: RequiredModRow,
  wanted: ModsWanted,
  signal: AbortSignal,
): Promise<FoundJar> {
  const pinned = pinnedVersion(row);
  const name = normalizeJarFileName(row.fileName);
  const kept = isCatalogueId(pinned) && name ? await findKept(cacheOf('modrinth', pinned), name) : undefined;
  if (kept) return kept;
  return fetchModrinthMod(row, wanted, signal).catch((error) => {
    throw tellingGone(row.name || row.id, error);
  });
}

async function fetchModrinthMod(
  row: RequiredModRow,
  wanted: ModsWanted,
  signal: AbortSignal,
): Promise<FoundJar> {
  const found = fileAmong(row, await abortable(versionsOf(row, wanted), signal));
  if (!found) {
    const version = row.mcVersion || wanted.gameVersion;
    throw new FailureError('clientModWithoutFile', { project: row.name, version, loader: wanted.loader });
  }
  const { id, file, fileName } = found;
  const folder = cacheOf('modrinth', id);
  const before = await findKept(folder, fileName);
  if (before) return before;
  const path = join(folder, fileName);
  const { sha512, sha1 } = file.hashes ?? {};
  await download(file.url, path, { digests: { sha512, sha1 }, size: file.size || undefined, signal });
  return { fileName, path };
}

/** The number of a row's file on CurseForge; undefined for rows of others. */
export function curseForgeFileId({ source, fileID, versionId }: RequiredModRow): number | undefined {
  const id = Number(fileID || versionId);
  const isThere = source?.trim().toLowerCase() === 'curseforge' && Number.isSafeInteger(id) && id > 0;
  return isThere ? id : undefined;
}

/**
 * A mod that CurseForge has; undefined when it has not. `records` tells of all the files that are wanted, and is asked
 * only when one is not here yet.
 */
export async function findCurseForgeMod(
  row: RequiredModRow,
  fileId: number,
  records: () => Promise<ReadonlyMap<number, CfContentFile>>,
  wanted: ModsWanted,
  signal: AbortSignal,
): Promise<FoundJar | undefined> {
  const folder = cacheOf('curseforge', fileId);
  const kept = await findKept(folder);
  if (kept) return kept;
  const file = (await abortable(records(), signal)).get(fileId);
  const fileName = normalizeJarFileName(file?.fileName);
  if (!file || !fileName) return undefined;
  const path = join(folder, fileName);
  const how = { type: 'mod', label: row.name, target: path, places: ownPlaces(wanted) } as const;
  if (await fetchCurseForgeFile(file, how, signal)) return { fileName, path };
  throw new FailureError('clientModNotFetched', { name: row.name || fileName });
}

/** What no catalogue has, the player may have from the server's owner, or from a server of their own. */
export async function findOwnJar(row: RequiredModRow, wanted: ModsWanted): Promise<FoundJar> {
  const name = normalizeJarFileName(row.fileName);
  const places = ownPlaces(wanted);
  for (const place of name ? [...places, join(getMinecraftDir(), 'mods')] : []) {
    const found = await findIn(place, name);
    if (found) return found;
  }
  const hint = name ? `(by filename) (${name})` : '(missing fileName)';
  throw new FailureError('clientModMissing', {
    server: wanted.serverName,
    name: row.name || name || 'unknown',
    folder: places[0],
    hint,
  });
}
