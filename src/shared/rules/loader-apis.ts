import type { RequiredModRow } from '../types/control/sync';

/** An API library that almost every mod of a loader requires. It is installed automatically. */
export interface LoaderApi {
  readonly kind: 'fabric-api' | 'qsl';
  /** The project id on Modrinth. */
  readonly projectId: string;
  /** The same in both catalogues. */
  readonly slug: string;
  readonly loader: string;
  readonly name: string;
  readonly modId: string;
}

export const FABRIC_API: LoaderApi = {
  kind: 'fabric-api',
  projectId: 'P7dR8mSH',
  slug: 'fabric-api',
  loader: 'fabric',
  name: 'Fabric API',
  modId: 'fabric-api',
};

const QUILT_LIBRARIES: LoaderApi = {
  kind: 'qsl',
  projectId: 'qvIfYCYJ',
  slug: 'qsl',
  loader: 'quilt',
  name: 'Quilted Fabric API (QSL)',
  modId: 'quilted_fabric_api',
};

export const LOADER_APIS: readonly LoaderApi[] = [FABRIC_API, QUILT_LIBRARIES];

/** Whether content is one of these libraries. A game accepts only one, since Quilt's library contains Fabric's. */
export const isLoaderApi = ({ projectId, slug }: { readonly projectId?: string; readonly slug?: string }) =>
  LOADER_APIS.some((api) => api.projectId === projectId || api.slug === slug);

export interface LoaderContext {
  readonly serverType?: string;
  readonly loaderType?: string;
  readonly minecraftVersion?: string;
}

/**
 * The suitable libraries for a server, the best first. Quilt's own library was discontinued in 2025; its loader also
 * runs Fabric's.
 */
export function loaderApisOf({ serverType, loaderType }: LoaderContext): readonly LoaderApi[] {
  const types = [loaderType, serverType].map((type) => type?.toLowerCase());
  if (types.includes('quilt')) return [QUILT_LIBRARIES, FABRIC_API];
  return types.includes('fabric') ? [FABRIC_API] : [];
}

export const isOfProject = (
  { id, projectId }: Pick<RequiredModRow, 'id' | 'projectId'>,
  project: string,
): boolean => [id, projectId].some((own) => String(own).toLowerCase() === project.toLowerCase());

/** Whether a row is such a library for a game version other than the current one. */
export const isApiOfOtherGame = (row: RequiredModRow, gameVersion: string | undefined): boolean =>
  LOADER_APIS.some(({ projectId }) => isOfProject(row, projectId)) &&
  Boolean(gameVersion && row.mcVersion) &&
  ![row.mcVersion, ...(row.supportedMcVersions ?? [])].includes(gameVersion);
