import { throwIfAborted } from '#node/cancellation';
import { logWarn } from '../log';
import { askModrinth, type ModrinthVersion } from './modrinth';
import type { RequiredModRow } from './rows';

/** The library that nearly every mod of a loader builds on. */
interface LoaderApi {
  readonly kind: 'fabric-api' | 'qsl';
  /** On Modrinth. */
  readonly projectId: string;
  readonly loader: string;
  readonly name: string;
}

const FABRIC_API: LoaderApi = {
  kind: 'fabric-api',
  projectId: 'P7dR8mSH',
  loader: 'fabric',
  name: 'Fabric API',
};

const QUILT_LIBRARIES: LoaderApi = {
  kind: 'qsl',
  projectId: 'qvIfYCYJ',
  loader: 'quilt',
  name: 'Quilted Fabric API (QSL)',
};

export interface LoaderContext {
  readonly serverType?: string;
  readonly loaderType?: string;
  readonly minecraftVersion?: string;
}

export function loaderApiOf({ serverType, loaderType }: LoaderContext): LoaderApi | undefined {
  const types = [loaderType, serverType].map((type) => type?.toLowerCase());
  if (types.includes('quilt')) return QUILT_LIBRARIES;
  return types.includes('fabric') ? FABRIC_API : undefined;
}

export const isOfProject = ({ id, projectId }: RequiredModRow, project: string): boolean =>
  [id, projectId].some((own) => String(own).toLowerCase() === project.toLowerCase());

async function fetchLatestLoaderApiLedgerRow(
  { kind, projectId, loader, name }: LoaderApi,
  minecraftVersion: string,
  signal: AbortSignal | undefined,
): Promise<RequiredModRow> {
  const query = new URLSearchParams({
    loaders: JSON.stringify([loader]),
    game_versions: JSON.stringify([minecraftVersion]),
  });
  const path = `project/${projectId}/version?${query}`;
  const versions = await askModrinth(path, (status) => `Modrinth ${status}`, signal);
  const [version] = versions as readonly ModrinthVersion[];
  if (!version) throw new Error(`No ${kind} for MC ${minecraftVersion}`);
  const { files = [] } = version;
  const file = files.find(({ primary }) => primary) ?? files[0];
  if (!file?.url || !file.filename) throw new Error(`No file for ${kind} (${minecraftVersion})`);
  if (/\.mrpack$/i.test(file.filename)) throw new Error(`Unexpected mrpack for ${kind}`);
  const versionId = String(version.id);
  return {
    type: 'mod',
    id: projectId,
    projectId,
    name,
    versionId,
    modVersion: versionId,
    mcVersion: minecraftVersion,
    source: 'modrinth',
    fileName: file.filename,
    fileUrl: file.url,
    sha512: file.hashes?.sha512,
  };
}

/** Adds the library of the server's loader to its mods when it is not among them. Without Modrinth it stays away. */
export async function appendDefaultLoaderApiToRequiredModRows(
  rows: readonly RequiredModRow[],
  context: LoaderContext,
  signal?: AbortSignal,
): Promise<readonly RequiredModRow[]> {
  const version = context.minecraftVersion?.trim();
  const api = loaderApiOf(context);
  if (!version || !api || rows.some((row) => isOfProject(row, api.projectId))) return rows;
  try {
    return [...rows, await fetchLatestLoaderApiLedgerRow(api, version, signal)];
  } catch (error) {
    throwIfAborted(signal);
    logWarn(`[Mods] ${api.name} is left out:`, error);
    return rows;
  }
}
