import { readdir, rm, stat, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { PluginRow } from '#shared/types/prepare-request';
import { config } from '../configuration';
import { readFileChangeHistory, sameMtimeMs } from '../files';
import type { OnStage } from '../jars';
import { removeOtherBuilds } from './builds';
import { isWebAddress } from './curseforge';
import { folderOf, type InstallOptions, installJars, type JarKind, MODS, PLUGINS, pluginJar } from './jars';
import {
  appendDefaultLoaderApiToRequiredModRows,
  isOfProject,
  type LoaderContext,
  loaderApiOf,
} from './loader-api';
import { fetchModrinthPrimaryJar } from './modrinth';
import { curseForgeFileId, type JarRow, type RequiredModRow } from './rows';

export interface SyncResult {
  /** Whether the folder is other than before. */
  readonly changed: boolean;
  readonly installedCount: number;
  readonly removedCount: number;
}

interface SyncOptions {
  /**
   * A server's record may have been written on other members' machines, so paths in its rows are not read here. The
   * rows of a request come from this machine's own host, which names files that it has fetched.
   */
  readonly rowsFrom: 'record' | 'request';
  readonly onProgress?: OnStage;
  readonly signal?: AbortSignal;
}

export interface RequiredModsSync extends SyncOptions, LoaderContext {
  readonly required_mods?: readonly RequiredModRow[];
  /** Leaves every jar in its place, as those that came with a pack. */
  readonly skipStaleJarRemoval?: boolean;
}

export interface SelectedPluginsSync extends SyncOptions {
  readonly selectedPlugins?: readonly PluginRow[];
}

const lower = (text: unknown): string => String(text ?? '').toLowerCase();
const trimmed = (text: unknown): string => String(text ?? '').trim();
const isRecord = (row: unknown): boolean => typeof row === 'object' && row !== null;

/** Makes `mods` hold what the server needs, with the library of its loader. */
export async function syncRequiredMods({
  required_mods: given,
  skipStaleJarRemoval = false,
  ...options
}: RequiredModsSync): Promise<SyncResult> {
  await discardList('required-client-mods.json');
  const known = Array.isArray(given) ? (given as readonly RequiredModRow[]).filter(isRecord) : [];
  const rows = await appendDefaultLoaderApiToRequiredModRows(known, options, options.signal);
  const ofServer = rows.filter(({ type, modScope }) => lower(type) === 'mod' && lower(modScope) !== 'client');
  const jars = ofServer.map((row) => ({ ...row, versionId: row.versionId || row.modVersion || row.fileID }));

  const project = loaderApiOf(options)?.projectId;
  const library = project && ofServer.find((row) => isOfProject(row, project));
  return syncJars(MODS, jars, {
    ...options,
    removesStaleJars: known.length > 0 && !skipStaleJarRemoval,
    async onInstalled(fileName) {
      if (library && fileName === trimmed(library.fileName))
        await removeOtherBuilds(folderOf(MODS), fileName);
    },
  });
}

const PLUGIN_SOURCES = ['modrinth', 'curseforge', 'custom'];

/** Makes `plugins` hold what was chosen for the server. Without a list nothing is known, and nothing is removed. */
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
  return syncJars(PLUGINS, jars, { ...options, removesStaleJars: isKnown });
}

/** Earlier versions kept the list in the folder, where it says what is no longer so. */
const discardList = (name: string) => rm(join(config().serverDir, name), { force: true }).catch(() => {});

async function syncJars(
  kind: JarKind,
  rows: readonly JarRow[],
  options: SyncOptions & InstallOptions & { readonly removesStaleJars: boolean },
): Promise<SyncResult> {
  const entries = await readdir(folderOf(kind)).catch(() => []);
  const present = new Set(entries.map(lower));
  const wanted = new Set<string>();
  const missing: JarRow[] = [];
  for (const row of rows) {
    const fileName = trimmed(row.fileName);
    if (fileName === '') continue;
    wanted.add(lower(fileName));
    if (row.enabled === false || present.has(lower(fileName))) continue;
    const source = await findSource(row, options);
    if (!source) continue;
    missing.push({ ...row, ...source, fileName });
    present.add(lower(fileName));
  }

  const removedCount = options.removesStaleJars ? await removeStaleJars(kind, wanted) : 0;
  const installedCount = missing.length;
  if (installedCount > 0) {
    options.onProgress?.(`Installing ${installedCount} required ${kind.noun}(s) into ${kind.folder}/`);
    await installJars(kind, missing, options);
  }
  return { changed: installedCount + removedCount > 0, installedCount, removedCount };
}

/** Where a jar can be had, or nothing when its row does not say enough. */
async function findSource(
  row: JarRow,
  { rowsFrom, signal }: SyncOptions,
): Promise<Pick<JarRow, 'fileUrl' | 'sha512'> | undefined> {
  const { sha512 } = row;
  const fileUrl = trimmed(row.fileUrl);
  if (row.source === 'curseforge') {
    if (curseForgeFileId(row) === undefined) return undefined;
    return { fileUrl: rowsFrom === 'request' || isWebAddress(fileUrl) ? fileUrl : undefined, sha512 };
  }
  return fileUrl ? { fileUrl, sha512 } : fetchModrinthPrimaryJar(trimmed(row.versionId), signal);
}

/** Removes jars that nobody wants, if this application wrote them and nobody has touched them since. */
async function removeStaleJars(kind: JarKind, wanted: ReadonlySet<string>): Promise<number> {
  const folder = folderOf(kind);
  const written = await readFileChangeHistory(config().serverDir);
  let removed = 0;
  for (const name of await readdir(folder).catch(() => [])) {
    const isOurs = kind === MODS && /^vezorivarive/i.test(name); // the application's own mod has its own rules
    const writtenAt = written.get(`${kind.folder}/${name}`);
    if (!/\.jar$/i.test(name) || isOurs || wanted.has(lower(name)) || writtenAt === undefined) continue;
    try {
      const path = join(folder, name);
      if (!sameMtimeMs((await stat(path)).mtimeMs, writtenAt)) continue;
      await unlink(path);
      removed++;
    } catch {} // in use, or gone: it stays as it is
  }
  return removed;
}
