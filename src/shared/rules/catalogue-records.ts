/*
 * Records from Modrinth and CurseForge are turned into common projects and files, which are then
 * matched to a server's game version and loader and ranked for installation. A CurseForge file
 * passes through two steps: the raw API row becomes a mapped file with defaults, and that becomes
 * the common file. Modrinth versions are converted in one step. Matching and ranking read just the
 * common format, so `fits` and `chooseFile` work alike for both catalogues. The functions keep no
 * state and leave their inputs unchanged.
 */
import type { ContentFile, ContentFit, ContentNeed, ContentProject } from '../types/content';
import type { CfFileRecord, CfMappedFile, CfProjectRow } from '../types/contract/content/curseforge';
import type {
  ModrinthFile,
  ModrinthHit,
  ModrinthModHit,
  ModrinthProject,
  ModrinthVersion,
} from '../types/contract/content/modrinth';
import type { LoaderType } from '../types/server-record';
import { filterSemverMcTags, mcVersionStringsCompatible } from './content-compatibility';
import { withJarEnding } from './file-names';
import { compareNewestFirst } from './loader-versions';

/*
 * Converts the projects and files of both catalogues to one format, and chooses among files. Catalogue records are
 * external, so any field may be missing.
 */

/** Catalogues omit the last number of a line's first version: "1.21" instead of "1.21.0". */
export const catalogueVersion = (version: string | undefined): string =>
  (version ?? '').trim().replace(/^(\d+\.\d+)\.0$/, '$1');

/**
 * `loadersAmong` drops only these and empty names. A version tag such as "1.20.1" would pass,
 * which is why `cfLoadersOf` compares the tags with patterns.
 */
const SIDES = ['client', 'server'];

/** The loaders among some names, in lower case and without duplicates. */
export const loadersAmong = (names: readonly string[] = []): readonly string[] => [
  ...new Set(
    names.map((name) => name.trim().toLowerCase()).filter((name) => name !== '' && !SIDES.includes(name)),
  ),
];

export const MOD_LOADERS: readonly LoaderType[] = ['fabric', 'forge', 'neoforge', 'quilt'];

/** The loaders for mods, always in the same order. */
export const modLoadersAmong = (names: readonly string[]): readonly LoaderType[] => {
  const named = loadersAmong(names);
  return MOD_LOADERS.filter((loader) => named.includes(loader));
};

/**
 * Patterns see trimmed, lower-case tags. The one for Forge is anchored, so that "neoforge" does
 * not count as Forge as well.
 */
const CF_LOADERS: readonly (readonly [pattern: RegExp, loader: string])[] = [
  [/neoforge/, 'neoforge'],
  [/^(?:minecraft )?forge$/, 'forge'],
  [/^fabric$/, 'fabric'],
  [/^quilt$/, 'quilt'],
];

/** The loaders in the tags of a CurseForge file or, if there are none, in its file name. */
export function cfLoadersOf({ gameVersions, fileName }: Pick<CfMappedFile, 'gameVersions' | 'fileName'>) {
  // A tag without a pattern yields an empty list and vanishes: "1.20.1", "NeoForge" and "Server"
  // leave just "neoforge".
  const tagged = loadersAmong(gameVersions).flatMap(
    (tag) => CF_LOADERS.find(([pattern]) => pattern.test(tag))?.[1] ?? [],
  );
  // Two tags can mean the same loader, such as "Forge" and "Minecraft Forge".
  if (tagged.length > 0) return [...new Set(tagged)];
  const name = fileName.toLowerCase();
  // The longer name is tried first because it contains the other. A file name that mentions both
  // therefore counts for NeoForge alone.
  const forge = ['neoforge', 'forge'].find((loader) => name.includes(loader));
  return [...(forge ? [forge] : []), ...['fabric', 'quilt'].filter((loader) => name.includes(loader))];
}

/**
 * Blank text becomes undefined, so that a following `??` can fall back to another value.
 */
const text = (value: string | null | undefined): string | undefined => value?.trim() || undefined;

/**
 * Lists prepared for the search card take precedence, even when empty. The categories mix loaders
 * with other subjects, so only known mod loaders are kept from them.
 */
export const projectOfHit = (hit: ModrinthHit & Partial<ModrinthModHit>): ContentProject => ({
  source: 'modrinth',
  id: hit.project_id,
  slug: hit.slug,
  name: hit.title,
  summary: hit.description,
  iconUrl: text(hit.icon_url),
  author: text(hit.author),
  downloads: hit.downloads ?? 0,
  followers: hit.follows,
  gameVersions: hit.searchCardMcVersions ?? filterSemverMcTags(hit.versions).toSorted(compareNewestFirst),
  loaders:
    hit.searchCardLoaders ?? modLoadersAmong([...(hit.display_categories ?? []), ...(hit.categories ?? [])]),
  isFlagged: hit.vezorivarive_is_flagged === true,
});

/**
 * Unlike a search hit, this record has a list just for loaders, so names other than those of mod
 * loaders are kept too.
 */
export const projectOfModrinth = (project: ModrinthProject): ContentProject => ({
  source: 'modrinth',
  id: project.id,
  slug: project.slug,
  name: project.title,
  summary: project.description,
  iconUrl: text(project.icon_url),
  downloads: project.downloads ?? 0,
  followers: project.followers,
  gameVersions: filterSemverMcTags(project.game_versions).toSorted(compareNewestFirst),
  loaders: loadersAmong(project.loaders),
  isFlagged: false,
});

/**
 * A number without an entry, or a missing one, becomes an empty name in `projectOfCurseForge`,
 * which `loadersAmong` removes.
 */
export const CF_LOADER_NUMBERS: Readonly<Record<number, string>> = {
  1: 'forge',
  4: 'fabric',
  5: 'quilt',
  6: 'neoforge',
};

export function projectOfCurseForge(row: CfProjectRow): ContentProject {
  // Versions and loaders are gathered from this index alone; a project without it gets empty
  // lists, not an error.
  const files = row.latestFilesIndexes ?? [];
  return {
    source: 'curseforge',
    id: String(row.id),
    slug: row.slug ?? '',
    name: row.name ?? '',
    summary: row.summary ?? '',
    iconUrl: text(row.logo?.thumbnailUrl) ?? text(row.logo?.url),
    author: text(row.authors?.[0]?.name),
    downloads: row.downloadCount ?? 0,
    gameVersions: filterSemverMcTags(files.map(({ gameVersion }) => gameVersion)).toSorted(
      compareNewestFirst,
    ),
    loaders: loadersAmong(files.map(({ modLoader }) => CF_LOADER_NUMBERS[modLoader ?? 0] ?? '')),
    isFlagged: row.vezorivarive_is_flagged === true,
  };
}

/**
 * The order matters: `fileOfCurseForge` uses the release type minus one as an index, so type 2 is
 * a beta.
 */
const STABILITIES = ['release', 'beta', 'alpha'] as const;

/**
 * An unreadable or missing date becomes 0 and sorts as the oldest. NaN would make the comparison
 * in `chooseFile` meaningless.
 */
const timeOf = (date: string | undefined): number => Date.parse(date ?? '') || 0;

/**
 * Without a file marked as primary the first one counts; an empty list gives undefined.
 */
export const primaryFileOf = ({ files = [] }: Partial<ModrinthVersion>): ModrinthFile | undefined =>
  files.find(({ primary }) => primary) ?? files[0];

/** Returns undefined for a version without a downloadable file. */
export function fileOfModrinth(version: ModrinthVersion): ContentFile | undefined {
  const file = primaryFileOf(version);
  if (!file?.filename || !file.url) return undefined;
  // Optional dependencies are left out, and so are required ones that name no project, even if
  // they name a version.
  const needs = (version.dependencies ?? []).flatMap(
    ({ dependency_type, project_id, version_id }): ContentNeed[] =>
      dependency_type === 'required' && project_id
        ? [{ projectId: project_id, versionId: text(version_id) }]
        : [],
  );
  // An unknown version type counts as a release here, whereas an unknown number from CurseForge
  // counts as alpha.
  return {
    source: 'modrinth',
    projectId: version.project_id,
    versionId: version.id,
    name: version.name,
    versionName: version.version_number,
    fileName: withJarEnding(file.filename),
    url: file.url,
    size: file.size,
    digests: { sha1: file.hashes?.sha1, sha512: file.hashes?.sha512 },
    stability: STABILITIES.find((stability) => stability === version.version_type) ?? 'release',
    publishedAt: timeOf(version.date_published),
    downloads: version.downloads ?? 0,
    gameVersions: version.game_versions,
    loaders: loadersAmong(version.loaders),
    needs,
  };
}

const SHA1 = 1;
const REQUIRED = 3;

/**
 * Fills in what the row lacks: the date falls back from the file's date to the modified and then
 * the created one. Game versions are turned into strings because later steps trim them.
 */
export function mapCfApiFileRowToLatestFile(record: CfFileRecord): CfMappedFile {
  const { id, modId, fileLength, sortableGameVersions, releaseType, dependencies, isServerPack } = record;
  return {
    id,
    modId,
    fileName: record.fileName ?? '',
    displayName: record.displayName ?? '',
    downloadUrl: record.downloadUrl ?? null,
    fileLength,
    sha1: record.hashes?.find(({ algo }) => algo === SHA1)?.value,
    gameVersions: (record.gameVersions ?? []).map(String),
    sortableGameVersions,
    releaseType,
    fileDate: record.fileDate ?? record.dateModified ?? record.dateCreated,
    downloadCount: record.downloadCount ?? record.totalDownloads,
    dependencies,
    isServerPack,
    serverPackFileId: record.serverPackFileId ?? undefined,
  };
}

/**
 * A file without a download address is still returned, with `url` undefined, unlike in
 * `fileOfModrinth`. A missing release type counts as 1, a release; numbers beyond the list count
 * as alpha.
 */
export const fileOfCurseForge = (file: CfMappedFile): ContentFile => ({
  source: 'curseforge',
  projectId: String(file.modId ?? ''),
  versionId: String(file.id),
  name: file.displayName || file.fileName,
  versionName: file.displayName,
  fileName: withJarEnding(file.fileName),
  url: text(file.downloadUrl),
  size: file.fileLength,
  digests: { sha1: file.sha1 },
  stability: STABILITIES[(file.releaseType ?? 1) - 1] ?? 'alpha',
  publishedAt: timeOf(file.fileDate),
  downloads: file.downloadCount ?? 0,
  gameVersions: filterSemverMcTags(file.gameVersions),
  loaders: cfLoadersOf(file),
  needs: (file.dependencies ?? []).flatMap(({ modId, relationType }) =>
    Number(relationType) === REQUIRED && Number(modId) > 0 ? [{ projectId: String(modId) }] : [],
  ),
});

/**
 * Loaders whose files a given loader can run, the best first. Quilt runs Fabric's mods, and Purpur is based on Paper.
 */
export function loadersFor(loader: string | undefined): readonly string[] {
  const name = loader?.trim().toLowerCase() ?? '';
  // An empty list means that the loader does not matter, not that nothing fits.
  if (name === '' || name === 'any') return [];
  return { quilt: ['quilt', 'fabric'], purpur: ['paper'] }[name] ?? [name];
}

/** Whether a game version is older than all mod loaders except Forge. */
export const hasOnlyForge = (gameVersion: string): boolean => compareNewestFirst(gameVersion, '1.14') > 0;

/** CurseForge's plugins name no loaders, and neither do its mods from the time when there was only Forge. */
function fitsLoader(
  loaders: readonly string[],
  gameVersions: readonly string[],
  loader: string | undefined,
): boolean {
  const fittingLoaders = loadersFor(loader);
  if (fittingLoaders.length === 0) return true;
  // Tags decide when there are any: a Fabric file fits a Quilt server, but not a Forge one.
  if (loaders.length > 0) return fittingLoaders.some((one) => loaders.includes(one));
  // A file without loaders fits a plugin server such as Paper. On a mod server it needs Forge and
  // a game version older than 1.14, so an untagged file for 1.12.2 passes and one for 1.20.1 does
  // not.
  const isForMods = MOD_LOADERS.some((one) => fittingLoaders.includes(one));
  return !isForMods || (fittingLoaders.includes('forge') && gameVersions.some(hasOnlyForge));
}

/** Whether a file's metadata matches a server. */
export function fits(
  { gameVersions, loaders }: Pick<ContentFile, 'gameVersions' | 'loaders'>,
  { gameVersion, isExact = false, loader }: ContentFit,
): boolean {
  const game = catalogueVersion(gameVersion);
  // Tags that are no game versions are removed first. If nothing remains, the file says nothing
  // about the game and fits any version.
  const versions = filterSemverMcTags(gameVersions);
  const fitsGame =
    versions.length === 0 ||
    versions.some((version) =>
      isExact && game !== '' ? catalogueVersion(version) === game : mcVersionStringsCompatible(game, version),
    );
  return fitsGame && fitsLoader(loaders, versions, loader);
}

/** Chooses the file to install: the newest matching release or, if there is none, the newest matching file. */
export function chooseFile<File extends ContentFile>(
  files: readonly File[],
  { loader }: ContentFit,
): File | undefined {
  // The files should already have passed `fits`, since the game version is not looked at here.
  // Without a loader, `best` is empty and equals no loader name, so all files stay in the running.
  const [best = ''] = loadersFor(loader);
  // The preference for the server's own loader comes before stability and age: a Quilt beta beats
  // a newer Fabric release on a Quilt server.
  const own = files.filter(({ loaders }) => loaders.includes(best));
  const newest = (own.length > 0 ? own : files).toSorted(
    (one, other) => other.publishedAt - one.publishedAt || other.downloads - one.downloads,
  );
  // The list is sorted, so the first release is the newest one, even if a newer beta stands before
  // it.
  return newest.find(({ stability }) => stability === 'release') ?? newest[0];
}
