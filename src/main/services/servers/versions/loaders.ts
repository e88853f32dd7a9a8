import { requestJson, requestText } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import {
  compareNewestFirst,
  isFinishedVersion,
  neoForgeLoaderVersionToMinecraftVersion,
  type VersionChoice,
} from '#shared/rules/loader-versions';
import type { CatalogueRequests } from '#shared/types/contract/servers/versions';

/** Somebody waits in front of the window, who can also ask again. */
const RETRIES = { maxRetries: 2 };

const isStable = (version: string, mark: unknown) =>
  typeof mark === 'boolean' ? mark : isFinishedVersion(version);

interface Entry {
  readonly version?: unknown;
  readonly stable?: unknown;
}

/** A list as the services of Fabric and Quilt have them. */
async function fetchEntries(url: string): Promise<readonly Entry[]> {
  const list = await reliableRetry(() => requestJson(url), RETRIES);
  if (!Array.isArray(list)) throw new Error(`${url} answered no list`);
  return list as readonly Entry[];
}

/** The games that a loader serves, of which the service knows whether they are releases. */
const fetchGames = async (url: string): Promise<readonly VersionChoice[]> =>
  (await fetchEntries(url)).flatMap(({ version, stable }) =>
    typeof version === 'string' ? { version, stable: isStable(version, stable) } : [],
  );

/** Versions of a program. Fabric marks only the newest as stable, which says nothing against the others. */
const fetchPrograms = async (url: string): Promise<readonly VersionChoice[]> =>
  (await fetchGames(url))
    .map(({ version }) => ({ version, stable: isFinishedVersion(version) }))
    .sort((one, other) => compareNewestFirst(one.version, other.version));

/** The versions that stand beside the installers in a folder of a Maven repository. */
async function fetchInstallers(folder: string): Promise<readonly VersionChoice[]> {
  const text = await reliableRetry(() => requestText(`${folder}/maven-metadata.xml`), RETRIES);
  return Array.from(text.matchAll(/<version>([^<]+)<\/version>/g), ([, version = '']) => version.trim())
    .map((version) => ({ version, stable: isFinishedVersion(version) }))
    .sort((one, other) => compareNewestFirst(one.version, other.version));
}

/** The oldest game whose installers of Forge can make a server, and no previews of games. */
function hasForgeServer(version: string): boolean {
  const [game = ''] = version.split('-', 1);
  return /^\d+(\.\d+)+$/.test(game) && compareNewestFirst(game, '1.7.10') <= 0;
}

async function fetchNeoForge(): Promise<readonly VersionChoice[]> {
  const folder = `${services().neoForgeMaven}/releases/net/neoforged`;
  const [all, oldest] = await Promise.all([
    fetchInstallers(`${folder}/neoforge`),
    // Those for 1.20.1 were made before it had a name of its own.
    fetchInstallers(`${folder}/forge`),
  ]);
  return [
    ...all.filter(({ version }) => neoForgeLoaderVersionToMinecraftVersion(version)),
    ...oldest.filter(({ version }) => version.startsWith('1.20.1-')),
  ];
}

type ListRequest = {
  [Key in keyof CatalogueRequests]: Key extends `GET_${string}_${'GAME' | 'LOADER' | 'INSTALLER'}_VERSIONS`
    ? Key
    : never;
}[keyof CatalogueRequests];

/** Where each list of versions comes from. All are sorted, the newest first. */
export const LOADER_CATALOGUES: Readonly<Record<ListRequest, () => Promise<readonly VersionChoice[]>>> = {
  GET_FABRIC_GAME_VERSIONS: () => fetchGames(`${services().fabricMeta}/v2/versions/game`),
  GET_FABRIC_LOADER_VERSIONS: () => fetchPrograms(`${services().fabricMeta}/v2/versions/loader`),
  GET_FABRIC_INSTALLER_VERSIONS: () => fetchPrograms(`${services().fabricMeta}/v2/versions/installer`),
  GET_QUILT_GAME_VERSIONS: () => fetchGames(`${services().quiltMeta}/v3/versions/game`),
  GET_QUILT_LOADER_VERSIONS: () => fetchPrograms(`${services().quiltMeta}/v3/versions/loader`),
  GET_QUILT_INSTALLER_VERSIONS: () => fetchPrograms(`${services().quiltMeta}/v3/versions/installer`),
  GET_FORGE_LOADER_VERSIONS: async () =>
    (await fetchInstallers(`${services().forgeMaven}/net/minecraftforge/forge`)).filter(({ version }) =>
      hasForgeServer(version),
    ),
  GET_NEOFORGE_LOADER_VERSIONS: fetchNeoForge,
};
