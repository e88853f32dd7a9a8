/*
 * Reads the files of CurseForge projects and offers them through the interface that the dependency
 * resolver uses for both catalogues. A file list is read page by page, completed with full
 * records, and cached per project and game version. Only then is it filtered for the caller, so
 * callers with different loaders share one cached list. Single files and projects are fetched by
 * id without this cache.
 */
import {
  catalogueVersion,
  chooseFile,
  fileOfCurseForge,
  fits,
  mapCfApiFileRowToLatestFile,
  projectOfCurseForge,
} from '#shared/rules/catalogue-records';
import type { ContentFile, ContentFit } from '#shared/types/content';
import type { CfFileRecord, CfMappedFile } from '#shared/types/contract/content/curseforge';
import { askCurseForge, fetchCfFileRecords, fetchCfProjects, rowsOf } from './curseforge-client';
import type { Catalogue } from './dependencies';
import { ExpiringCache } from './expiring-cache';

const CF_WEB_FILES_PAGE_SIZE = 50;
/** The limit of the CurseForge API. */
const MAX_FILES = 10_000;

interface CfFilesPage {
  readonly pageFiles: readonly CfMappedFile[];
  readonly loaded: number;
  readonly totalCount?: number;
  readonly pageIndex: number;
}

/** Reads the files of a project page by page, until a page has no new ones. */
async function listFiles(
  modId: number,
  gameVersion: string,
  onPage: (page: CfFilesPage) => void,
): Promise<readonly CfMappedFile[]> {
  const files = new Map<number, CfMappedFile>();
  // The last page that may be requested starts at 9950, because 9950 + 50 just reaches the limit.
  for (let index = 0, pageIndex = 1; index + CF_WEB_FILES_PAGE_SIZE <= MAX_FILES; pageIndex++) {
    const query = { modId, index, pageSize: CF_WEB_FILES_PAGE_SIZE, gameVersion: gameVersion || undefined };
    const answer = await askCurseForge('mod-files', { query, timeoutMs: 45_000 });
    const rows = rowsOf<CfFileRecord>(answer);
    // If a file is published during the reading, later pages shift and repeat files. Those already
    // known are dropped here.
    const pageFiles = rows
      .filter(({ id }) => Number(id) > 0 && !files.has(id))
      .map((row) => ({ ...mapCfApiFileRowToLatestFile(row), modId: row.modId ?? modId }));
    if (pageFiles.length === 0) break;
    for (const file of pageFiles) files.set(file.id, file);
    const { totalCount } = answer.pagination ?? {};
    onPage({ pageFiles, loaded: files.size, totalCount, pageIndex });
    // Counts all rows, including the dropped ones, because the index refers to positions in
    // CurseForge's list.
    index += rows.length;
    // With 120 files the third page has only 20 rows and ends the loop. With exactly 100 files the
    // total ends it after the second page, without a request for an empty one.
    if (rows.length < CF_WEB_FILES_PAGE_SIZE || index >= (totalCount ?? MAX_FILES)) break;
  }
  return [...files.values()];
}

/** Adds fields that are missing in lists from the records of the single files. */
async function withFullRecords(files: readonly CfMappedFile[]): Promise<readonly CfMappedFile[]> {
  // An empty list of game versions is the sign that a record is incomplete.
  const bare = files.filter(({ gameVersions }) => gameVersions.length === 0);
  if (bare.length === 0) return files;
  // If this request fails, the files stay as the list gave them.
  const records = await fetchCfFileRecords(bare.map(({ id }) => id)).catch(() => []);
  const fullRecords = new Map(records.map((record) => [record.id, mapCfApiFileRowToLatestFile(record)]));
  return files.map((file) => {
    const more = fullRecords.get(file.id);
    // The full record wins over the list, but it must not replace a known `modId` with undefined.
    return more ? { ...file, ...more, modId: more.modId ?? file.modId } : file;
  });
}

const lists = new ExpiringCache<readonly CfMappedFile[]>(5 * 60_000, 200);

/**
 * The matching files of a project, cached for a short time. Calls `onPage` for each page while reading.
 */
export async function getCfModFilesMerged(
  modId: number,
  { gameVersion, isExact, loader }: ContentFit,
  onPage: (page: CfFilesPage) => void = () => {},
): Promise<readonly CfMappedFile[]> {
  const version = catalogueVersion(gameVersion);
  const fitting = (files: readonly CfMappedFile[]) =>
    files.filter((file) => fits(fileOfCurseForge(file), { gameVersion: version, isExact, loader }));
  const list = async (version: string) => {
    let hasReported = false;
    // The key holds project and version, such as "530000 1.19.2", and ends with an empty version
    // for the full list. The loader is not part of it, because the cached list is not yet filtered
    // by loader.
    const files = await lists.get(`${modId} ${version}`, async () =>
      withFullRecords(
        await listFiles(modId, version, (page) => {
          hasReported = true;
          // `pageFiles` has only fitting files, but `loaded` still counts all files read, so that
          // progress can reach the total.
          onPage({ ...page, pageFiles: fitting(page.pageFiles) });
        }),
      ),
    );
    const fittingFiles = fitting(files);
    // `onPage` has not run if the list came from the cache, from a read that another caller
    // started, or was empty. The caller then gets everything as a single page.
    if (!hasReported)
      onPage({ pageFiles: fittingFiles, loaded: files.length, totalCount: files.length, pageIndex: 1 });
    return fittingFiles;
  };
  const filesOfVersion = version ? await list(version) : [];
  // If nothing fits in the list for the version, the full list is read and filtered by the same
  // version and loader.
  return filesOfVersion.length > 0 ? filesOfVersion : list('');
}

/** A file with its original CurseForge record. */
export interface CfContentFile extends ContentFile {
  readonly record: CfMappedFile;
}

const contentOf = (record: CfMappedFile): CfContentFile => ({ ...fileOfCurseForge(record), record });

/** Fetches files by id. Deleted files are missing in the result. */
export async function fetchCfFiles(ids: readonly number[]): Promise<ReadonlyMap<number, CfContentFile>> {
  const records = await fetchCfFileRecords(ids);
  return new Map(
    records.map((record) => [Number(record.id), contentOf(mapCfApiFileRowToLatestFile(record))]),
  );
}

export const curseForgeCatalogue: Catalogue<CfContentFile> = {
  async file(versionId) {
    const id = Number(versionId);
    // An id that is not a positive whole number is dropped before the request, so the result is
    // undefined.
    return (await fetchCfFiles([id])).get(id);
  },

  async choose({ projectId, versionId }, fit) {
    // A required version is taken as it is, without checking it against `fit`.
    if (versionId) return curseForgeCatalogue.file(versionId);
    const files = await getCfModFilesMerged(Number(projectId), { ...fit, isExact: true });
    const chosen = chooseFile(files.map(contentOf), fit);
    // Lists may lack the dependencies of a file.
    return chosen && ((await curseForgeCatalogue.file(chosen.versionId).catch(() => undefined)) ?? chosen);
  },

  async project(id) {
    // A failed request gives undefined, so a missing name does not stop the resolver.
    const [row] = await fetchCfProjects([Number(id)]).catch(() => []);
    return row && projectOfCurseForge(row);
  },
};
