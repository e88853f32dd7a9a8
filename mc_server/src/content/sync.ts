import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { withoutBudget } from '#node/connection';
import { FailureError } from '#node/failure';
import { isApiOfOtherGame, isOfProject, type LoaderContext, loaderApisOf } from '#shared/rules/loader-apis';
import { isGeyserPlugin } from '#shared/rules/paper-plugins';
import { stageOf } from '#shared/texts/stages';
import type { InstalledJar } from '#shared/types/content-record';
import type { JarRow } from '#shared/types/control/content';
import type { RequiredModRow } from '#shared/types/control/sync';
import type { PluginRow } from '#shared/types/prepare-request';
import { config } from '../configuration';
import {
  listInstalledJars,
  type OnStage,
  readInstalledJars,
  removeInstalledJar,
  removeLeftoverJars,
} from '../jars';
import { isWebAddress } from './curseforge';
import { serializeInstallation } from './download-jar';
import { installEach, isSameProject, type JarKind, MODS, PLUGINS, pluginJar, tryDownload } from './jars';
import { findLoaderApi } from './loader-api';
import { fetchModrinthPrimaryJar } from './modrinth';
import { PresentJars } from './present-jars';

interface SyncResult {
  /** Whether any file in the folder was changed. */
  readonly changed: boolean;
  readonly installedCount: number;
  readonly removedCount: number;
}

interface SyncOptions {
  /**
   * "record": the server's record may come from other members' computers, so local paths in its rows are ignored.
   * "request": the rows come from this computer's host, which may name files that it has downloaded.
   */
  readonly rowsFrom: 'record' | 'request';
  readonly onProgress?: OnStage;
  readonly signal?: AbortSignal;
}

interface RequiredModsSync extends SyncOptions, LoaderContext {
  readonly required_mods?: readonly RequiredModRow[];
  /** Keeps all jars, since they came with a pack. */
  readonly skipStaleJarRemoval?: boolean;
  /** Only finds out whether the missing jars can be downloaded, and changes nothing. */
  readonly isTrial?: boolean;
}

interface SelectedPluginsSync extends SyncOptions {
  readonly selectedPlugins?: readonly PluginRow[];
}

const lower = (text: unknown): string => String(text ?? '').toLowerCase();
const trimmed = (text: unknown): string => String(text ?? '').trim();
const isRecord = (row: unknown): boolean => typeof row === 'object' && row !== null;

/** Synchronises `mods` with the server's list, and adds the API library of its loader. */
export async function syncRequiredMods({
  required_mods: given,
  skipStaleJarRemoval = false,
  ...options
}: RequiredModsSync): Promise<SyncResult> {
  if (!options.isTrial) await discardList('required-client-mods.json');
  const listed = Array.isArray(given) ? (given as readonly RequiredModRow[]).filter(isRecord) : [];
  // The library always follows the game version, even when the list still names the build for the former one.
  const fittingRows = listed.filter((row) => !isApiOfOtherGame(row, trimmed(options.minecraftVersion)));
  const api = await findMissingLoaderApi(fittingRows, options);
  const rows = (api ? [...fittingRows, api] : fittingRows).filter(
    ({ type, modScope }) => lower(type) === 'mod' && lower(modScope) !== 'client',
  );
  const jars = rows.map((row) => ({
    ...row,
    projectId: row.projectId || row.id,
    versionId: row.versionId || row.modVersion || row.fileID,
    gameVersion: row.mcVersion || options.minecraftVersion,
  }));
  const libraries = loaderApisOf(options).map(({ projectId }) => ({ source: 'modrinth', projectId }));
  return syncJars(MODS, jars, {
    ...options,
    removesStaleJars: listed.length > 0 && !skipStaleJarRemoval && !options.isTrial,
    isKept: (jar) => libraries.some((library) => isSameProject(jar, library)),
  });
}

/** The API library of the server's loader, unless it is present or on the server's list. */
async function findMissingLoaderApi(
  rows: readonly RequiredModRow[],
  options: LoaderContext & SyncOptions,
): Promise<RequiredModRow | undefined> {
  const version = trimmed(options.minecraftVersion);
  const apis = loaderApisOf(options);
  const isListed = apis.some(({ projectId }) => rows.some((row) => isOfProject(row, projectId)));
  if (version === '' || apis.length === 0 || isListed) return undefined;
  const present = await PresentJars.read(MODS);
  const ids = apis.map(({ modId }) => modId);
  const isOfOtherGame = ({ source, gameVersion }: InstalledJar) =>
    source !== 'pack' && gameVersion !== version;
  if ((await present.hasMod(ids, isOfOtherGame)) || (await present.hasDisabledMod(ids))) return undefined;
  return findLoaderApi(apis, version, options.signal);
}

const PLUGIN_SOURCES = ['modrinth', 'curseforge', 'custom'];

/** Synchronises `plugins` with the plugins chosen for the server. Without a list, no plugin is removed. */
export async function syncSelectedPlugins({
  selectedPlugins: given,
  ...options
}: SelectedPluginsSync): Promise<SyncResult> {
  await discardList('selected-plugins.json');
  const isKnown = Array.isArray(given);
  const rows = isKnown ? (given as readonly PluginRow[]).filter(isRecord) : [];
  const jars = rows
    .filter(({ projectId }) => trimmed(projectId) !== '')
    .map((row) => ({ ...pluginJar(row), source: lower(row.pluginSource ?? 'modrinth') }))
    .filter(({ source }) => PLUGIN_SOURCES.includes(source));
  return syncJars(PLUGINS, jars, {
    ...options,
    removesStaleJars: isKnown,
    isFetchedElsewhere: ({ slug, projectId, fileName }: JarRow & Pick<PluginRow, 'slug'>) =>
      isGeyserPlugin({ slug, projectId: trimmed(projectId), fileName }),
  });
}

/** Earlier versions kept an outdated copy of the list in the folder. */
const discardList = (name: string) => rm(join(config().serverDir, name), { force: true }).catch(() => {});

interface JarsSync extends SyncOptions {
  readonly removesStaleJars: boolean;
  readonly isTrial?: boolean;
  /** Called for jars that the list does not name. */
  readonly isKept?: (jar: InstalledJar) => boolean;
  /** Called for listed jars; true when another part of the service installs them. */
  readonly isFetchedElsewhere?: (row: JarRow) => boolean;
}

/** A jar to download, or the reason why that is impossible. */
type WantedJar = JarRow & { readonly failure?: unknown };

/** A start waits for the jars even when its time for downloads is over: the server needs them. */
const syncJars = (kind: JarKind, rows: readonly JarRow[], options: JarsSync): Promise<SyncResult> =>
  withoutBudget(() => serializeInstallation(() => syncInTurn(kind, rows, options), options.signal));

async function syncInTurn(kind: JarKind, rows: readonly JarRow[], options: JarsSync): Promise<SyncResult> {
  const { onProgress, signal, rowsFrom, isTrial } = options;
  const named = rows.flatMap((row) => {
    const fileName = trimmed(row.fileName);
    return fileName === '' ? [] : [{ ...row, fileName }];
  });
  const jars: WantedJar[] = [];
  if (!isTrial) {
    await removeLeftoverJars();
    if (rowsFrom === 'record') await listInstalledJars((jar) => isOfRow(kind, jar, named));
  }
  const present = await PresentJars.read(kind);
  const rowsToInstall = new Map<string, JarRow>();
  for (const row of named) {
    const key = lower(row.fileName);
    if (options.isFetchedElsewhere?.(row)) continue;
    if (row.enabled === false) continue;
    if (present.hasFile(row.fileName) && !(await present.isOutdated(row))) continue;
    const other = rowsToInstall.get(key);
    if (other) {
      if (isOtherProject(row, other)) jars.push({ ...row, failure: nameTaken(row, other) });
    } else if (!(await present.hasSuitableBuild(row))) rowsToInstall.set(key, row);
  }

  for (const row of rowsToInstall.values()) {
    const source = await findSource(row, options).catch((failure: unknown) => ({ failure }));
    jars.push({ ...row, ...source, fileName: row.fileName });
  }
  const install = async ({ failure, ...row }: WantedJar) => {
    if (failure) throw failure;
    if (isTrial) return tryDownload(kind, row, signal);
    await present.install(row, { onProgress, signal, isListed: rowsFrom === 'record' });
  };
  if (jars.length > 0) onProgress?.(stageOf(kind.installing, { count: jars.length }));
  await installEach(kind, jars, install, signal);
  const installedCount = jars.length;
  const removedCount = options.removesStaleJars ? await removeStaleJars(kind, named, options) : 0;
  return { changed: installedCount + removedCount > 0, installedCount, removedCount };
}

/** The same mod may have been chosen from both catalogues. */
const isOtherProject = (one: JarRow, other: JarRow): boolean =>
  one.source === other.source &&
  trimmed(one.projectId) !== '' &&
  trimmed(other.projectId) !== '' &&
  lower(one.projectId) !== lower(other.projectId);

const nameTaken = ({ name, fileName = '' }: JarRow, other: JarRow) =>
  new FailureError('fileNameTaken', {
    name: name || fileName,
    file: fileName,
    other: other.name || fileName,
  });

/** The download source of a jar. When no catalogue offers the jar, its installation reports the failure. */
async function findSource(
  row: JarRow,
  { rowsFrom, signal }: SyncOptions,
): Promise<Pick<JarRow, 'fileUrl' | 'sha512'> | undefined> {
  const { sha512 } = row;
  const fileUrl = trimmed(row.fileUrl);
  if (row.source === 'curseforge') {
    return { fileUrl: rowsFrom === 'request' || isWebAddress(fileUrl) ? fileUrl : undefined, sha512 };
  }
  return fileUrl ? { fileUrl, sha512 } : fetchModrinthPrimaryJar(trimmed(row.versionId), signal);
}

/** Whether a row of the list names the project of an installed jar. */
const isOfRow = (kind: JarKind, jar: InstalledJar, rows: readonly JarRow[]): boolean =>
  jar.path.startsWith(`${kind.folder}/`) &&
  rows.some((row) =>
    isSameProject(jar, { source: row.source ?? 'modrinth', projectId: trimmed(row.projectId) }),
  );

/** Removes unchanged jars that the list has named and no longer names. */
async function removeStaleJars(
  kind: JarKind,
  rows: readonly JarRow[],
  { isKept }: JarsSync,
): Promise<number> {
  const names = new Set(rows.map(({ fileName }) => `${kind.folder}/${lower(fileName)}`));
  let removed = 0;
  for (const jar of await readInstalledJars()) {
    const isNamed = names.has(lower(jar.path)) || isOfRow(kind, jar, rows);
    const isElsewhere = !jar.path.startsWith(`${kind.folder}/`);
    if (isElsewhere || !jar.isListed || isNamed || isKept?.(jar)) continue;
    if (await removeInstalledJar(jar)) removed += 1;
  }
  return removed;
}
