import { FailureError } from '#node/failure';
import { type OnStage, stageOf } from '#shared/texts/stages';
import type { JarRow } from '#shared/types/control/content';
import type { CurseForgeMod, PluginRow, PrepareRequest } from '#shared/types/prepare-request';
import { type CfProjectType, fetchCfFiles } from '../catalogues';
import { creationCache, downloadCfFileViaBrowser } from './by-hand';
import { isCfRequiresBrowserError, parseCfRequiresBrowserFileIds } from './marker';
import { findSources, type WantedFile } from './sources';

/** How to read the wanted file from one kind of row, and the error messages for a missing file. */
interface RowKind<Row> {
  readonly type: CfProjectType;
  /** False for rows that already have a usable source. */
  readonly needsSource: (row: Row) => boolean;
  readonly fileIdOf: (row: Row) => unknown;
  readonly nameOf: (row: Row) => string;
  readonly addressOf: (row: Row) => string | undefined;
  readonly withAddress: (row: Row, address: string) => Row;
  readonly withoutFileId: (name: string) => string;
  readonly withoutSource: (values: { readonly name: string; readonly fileId: number }) => FailureError;
}

const find = (fileId: number) => creationCache.find(fileId);

async function withSources<Row>(
  rows: readonly Row[],
  kind: RowKind<Row>,
  signal?: AbortSignal,
): Promise<readonly Row[]> {
  const files = rows.filter(kind.needsSource).map((row): WantedFile => {
    const fileId = Number(kind.fileIdOf(row));
    const name = kind.nameOf(row);
    if (!Number.isSafeInteger(fileId) || fileId <= 0) throw new Error(kind.withoutFileId(name));
    return { fileId, name, type: kind.type, address: kind.addressOf(row) };
  });
  const sources = await findSources(files, ({ name, fileId }) => kind.withoutSource({ name, fileId }), {
    find,
    fetchByHand: async ({ name, type }, file) => {
      const path = await downloadCfFileViaBrowser({ file, type, label: name, signal });
      signal?.throwIfAborted();
      if (!path) throw new FailureError('curseForgeNotFetched', { name });
      return path;
    },
  });
  const left = [...sources];
  return rows.map((row) => (kind.needsSource(row) ? kind.withAddress(row, left.shift() ?? '') : row));
}

const fileIdOf = ({ fileID, versionId }: JarRow | PluginRow) =>
  String(fileID ?? '').trim() === '' ? versionId : fileID;

/** Adds a working address or a local path to the chosen mods of a new server. */
const enrichCurseForgeAdditionalModsForMcServer = (
  mods: readonly CurseForgeMod[],
  signal?: AbortSignal,
): Promise<readonly CurseForgeMod[]> =>
  withSources(
    mods,
    {
      type: 'mod',
      needsSource: () => true,
      fileIdOf: ({ fileID }) => fileID,
      nameOf: ({ modName, fileName }) => modName ?? fileName ?? '',
      addressOf: ({ downloadUrl }) => downloadUrl,
      withAddress: (row, downloadUrl) => ({ ...row, downloadUrl }),
      withoutFileId: (name) => `CurseForge entry "${name}" has no fileID`,
      withoutSource: (values) => new FailureError('curseForgeExtraWithoutSource', values),
    },
    signal,
  );

/** Adds a working address or a local path to CurseForge mods for an existing server. */
export const enrichCurseForgeModEntriesForMcServer = (
  mods: readonly JarRow[],
  signal?: AbortSignal,
): Promise<readonly JarRow[]> =>
  withSources(
    mods,
    {
      type: 'mod',
      needsSource: ({ source }) => source === 'curseforge',
      fileIdOf,
      nameOf: ({ name, fileName }) => name ?? fileName ?? '',
      addressOf: ({ fileUrl }) => fileUrl,
      withAddress: (row, fileUrl) => ({ ...row, fileUrl }),
      withoutFileId: (name) => `CurseForge mod ${name} has no valid file id`,
      withoutSource: (values) => new FailureError('curseForgeModWithoutSource', values),
    },
    signal,
  );

/** Adds a working address or a local path to plugins without an address. */
export const enrichSelectedPluginsCfForMcServer = (
  plugins: readonly PluginRow[],
  signal?: AbortSignal,
): Promise<readonly PluginRow[]> =>
  withSources(
    plugins,
    {
      type: 'bukkit_plugin',
      needsSource: ({ pluginSource, fileUrl }) => pluginSource === 'curseforge' && !fileUrl?.trim(),
      fileIdOf,
      nameOf: ({ name, fileName }) => name ?? fileName ?? '',
      addressOf: () => undefined,
      withAddress: (row, fileUrl) => ({ ...row, fileUrl }),
      withoutFileId: (name) => `CurseForge plugin ${name} has no file id (versionId)`,
      withoutSource: (values) => new FailureError('curseForgePluginWithoutSource', values),
    },
    signal,
  );

/** Adds a working address or a local path to the modpack of a new server, unless the user has chosen a local file. */
async function withPackSource(request: PrepareRequest, signal?: AbortSignal): Promise<PrepareRequest> {
  const { modpackVersionId, modpackPath, modpackName, modpackZipUrl } = request;
  if (request.isModrinth || !modpackVersionId || modpackPath) return request;
  const kind: RowKind<PrepareRequest> = {
    type: 'modpack',
    needsSource: () => true,
    fileIdOf: () => modpackVersionId,
    nameOf: () => modpackName || 'Server pack',
    addressOf: () => modpackZipUrl,
    withAddress: (row, address) => ({ ...row, modpackZipUrl: address }),
    withoutFileId: () => `CurseForge server pack file id must be numeric; got: ${modpackVersionId}`,
    withoutSource: ({ name }) => new FailureError('curseForgePackWithoutSource', { name }),
  };
  const [preparation = request] = await withSources([request], kind, signal);
  return preparation;
}

/** Lets the user download the files of a modpack that require a browser. Returns their paths by file id. */
async function resolveCfServerPackManifestModsViaBrowser(
  fileIds: readonly number[],
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<Readonly<Record<string, string>>> {
  const files = await fetchCfFiles(fileIds);
  const count = fileIds.length;
  onStage(count === 1 ? stageOf('modByHand') : stageOf('modsByHand', { count }));
  const paths: Record<string, string> = {};
  for (const [index, fileId] of fileIds.entries()) {
    const file = files.get(fileId);
    const name = file?.fileName || `file-${fileId}.jar`;
    onStage(stageOf('packFile', { number: index + 1, count, name }));
    const path =
      (await find(fileId)) ??
      (file && (await downloadCfFileViaBrowser({ file, type: 'mod', label: name, signal })));
    signal?.throwIfAborted();
    if (!path) throw new FailureError('curseForgePackFileNotFetched', { name, fileId });
    paths[fileId] = path;
    onStage(stageOf('downloadedFile', { name }));
  }
  return paths;
}

/** Prevents the deletion of cached files until the returned function is called. */
export const holdCurseForgeFiles = (): (() => void) => creationCache.hold();

/**
 * Adds sources for all CurseForge files to the request, then calls `fill`. If the modpack contains files that require a
 * browser, the user downloads them and `fill` is called again.
 */
export async function withCurseForgeFiles(
  request: PrepareRequest,
  fill: (request: PrepareRequest) => Promise<void>,
  onStage: OnStage,
  signal?: AbortSignal,
): Promise<void> {
  const release = holdCurseForgeFiles();
  try {
    const { curseForgeAdditionalMods: mods, selectedPlugins: plugins } = request;
    const ready: PrepareRequest = {
      ...(await withPackSource(request, signal)),
      ...(mods && {
        curseForgeAdditionalMods: await enrichCurseForgeAdditionalModsForMcServer(mods, signal),
      }),
      ...(plugins && { selectedPlugins: await enrichSelectedPluginsCfForMcServer(plugins, signal) }),
    };
    try {
      await fill(ready);
    } catch (error) {
      const fileIds = isCfRequiresBrowserError(error) ? parseCfRequiresBrowserFileIds(error) : [];
      if (fileIds.length === 0) throw error;
      const resolvedCfModUrls = await resolveCfServerPackManifestModsViaBrowser(fileIds, onStage, signal);
      await fill({ ...ready, resolvedCfModUrls });
    }
  } finally {
    release();
  }
}
