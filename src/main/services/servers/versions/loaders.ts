import { requestJson, requestText } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import {
  compareNewestFirst,
  isFinishedVersion,
  neoForgeLoaderVersionToMinecraftVersion,
  type VersionChoice,
} from '#shared/rules/loader-versions';
import type { VersionRequests } from '#shared/types/contract/servers/versions';

/** Few retries, because the user is waiting and can try again. */
const RETRIES = { maxRetries: 2 };

const isStable = (version: string, mark: unknown) =>
  typeof mark === 'boolean' ? mark : isFinishedVersion(version);

interface Entry {
  readonly version?: unknown;
  readonly stable?: unknown;
}

/** Fetches a version list of Fabric or Quilt. */
async function fetchEntries(url: string): Promise<readonly Entry[]> {
  const list = await reliableRetry(() => requestJson(url), RETRIES);
  if (!Array.isArray(list) || list.length === 0) throw new Error(`${url} did not answer with a list`);
  return list as readonly Entry[];
}

/** The game versions that a loader supports. */
const fetchGames = async (url: string): Promise<readonly VersionChoice[]> =>
  (await fetchEntries(url)).flatMap(({ version, stable }) =>
    typeof version === 'string' ? { version, stable: isStable(version, stable) } : [],
  );

/** The versions of a loader or installer. Ignores `stable`, which Fabric sets only for the newest version. */
const fetchPrograms = async (url: string): Promise<readonly VersionChoice[]> =>
  (await fetchGames(url))
    .map(({ version }) => ({ version, stable: isFinishedVersion(version) }))
    .sort((one, other) => compareNewestFirst(one.version, other.version));

/** The installer versions in a Maven repository. */
async function fetchInstallers(folder: string): Promise<readonly VersionChoice[]> {
  const url = `${folder}/maven-metadata.xml`;
  const text = await reliableRetry(() => requestText(url), RETRIES);
  const versions = Array.from(text.matchAll(/<version>([^<]+)<\/version>/g), ([, version = '']) =>
    version.trim(),
  );
  // During maintenance, a web page may come instead.
  if (versions.length === 0) throw new Error(`${url} lists no versions`);
  return versions
    .map((version) => ({ version, stable: isFinishedVersion(version) }))
    .sort((one, other) => compareNewestFirst(one.version, other.version));
}

/** Whether the Forge installer for this version supports servers. Excludes previews of the game. */
function hasForgeServer(version: string): boolean {
  const [game = ''] = version.split('-', 1);
  return /^\d+(\.\d+)+$/.test(game) && compareNewestFirst(game, '1.7.10') <= 0;
}

async function fetchNeoForge(): Promise<readonly VersionChoice[]> {
  const folder = `${services().neoForgeMaven}/releases/net/neoforged`;
  const [all, oldest] = await Promise.all([
    fetchInstallers(`${folder}/neoforge`),
    // The first NeoForge versions, for 1.20.1, are published under the name of Forge.
    fetchInstallers(`${folder}/forge`),
  ]);
  return [
    ...all.filter(({ version }) => neoForgeLoaderVersionToMinecraftVersion(version)),
    ...oldest.filter(({ version }) => version.startsWith('1.20.1-')),
  ];
}

type ListRequest = {
  [Key in keyof VersionRequests]: Key extends `GET_${string}_${'GAME' | 'LOADER' | 'INSTALLER'}_VERSIONS`
    ? Key
    : never;
}[keyof VersionRequests];

/** The source of each version list, sorted from newest to oldest. */
export const LOADER_VERSION_LISTS: Readonly<Record<ListRequest, () => Promise<readonly VersionChoice[]>>> = {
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
