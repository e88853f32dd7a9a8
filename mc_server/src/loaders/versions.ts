import { withServiceName } from '#node/failure';
import { HttpError, requestJson, requestText } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { compareGameVersions } from '#shared/rules/game-versions';
import { newestVersion } from '#shared/rules/loader-versions';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { LoaderType } from '#shared/types/server-record';

/** Returns a version that is safe in an address and in a file name. Versions of some old games contain spaces. */
export function checkVersion(version: string): string {
  if (!/^[a-z\d][\w.+ -]*$/i.test(version)) throw new Error(`${JSON.stringify(version)} is not a version`);
  return version;
}

export const addressOf = (base: string, ...parts: readonly string[]): string =>
  [base, ...parts.map(encodeURIComponent)].join('/');

/** The version in an entry of a list: its own, or that of its loader or installer part. */
function versionIn(entry: unknown): string | undefined {
  if (typeof entry === 'string') return entry;
  if (typeof entry !== 'object' || entry === null) return undefined;
  const { version, loader, installer } = entry as Readonly<Record<string, unknown>>;
  return versionIn(version ?? loader ?? installer);
}

/** Sends a request to the makers of a loader. When they do not answer, the error text for the player names them. */
const requestFromVendor = <Answer>(
  loader: keyof typeof SERVER_KINDS,
  ask: () => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> =>
  reliableRetry(ask, { signal }).catch((error) => {
    throw withServiceName(SERVER_KINDS[loader].label, error);
  });

/** The newest version in a list of Fabric's or Quilt's service. */
export async function fetchNewestVersion(
  loader: 'fabric' | 'quilt',
  url: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const list = await requestFromVendor(loader, () => requestJson(url, { signal }), signal);
  return newestVersion([list].flat().flatMap((entry) => versionIn(entry) ?? []));
}

/**
 * The address of the Forge or NeoForge installers for a game version. NeoForge for 1.20.1 was published under Forge's
 * name.
 */
export function installersOf(loader: 'forge' | 'neoforge', gameVersion: string): string {
  const { forgeMaven, neoForgeMaven } = services();
  if (loader === 'forge') return `${forgeMaven}/net/minecraftforge/forge`;
  return `${neoForgeMaven}/releases/net/neoforged/${gameVersion === '1.20.1' ? 'forge' : 'neoforge'}`;
}

/** The versions for a game version in the list beside the installers. */
async function fetchInstallerVersions(
  loader: 'forge' | 'neoforge',
  gameVersion: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const url = `${installersOf(loader, gameVersion)}/maven-metadata.xml`;
  const text = await requestFromVendor(loader, () => requestText(url, { signal }), signal);
  const versions = Array.from(text.matchAll(/<version>([^<]+)<\/version>/g), ([, version = '']) =>
    version.trim(),
  );
  return versions.filter((version) => SERVER_KINDS[loader].gameVersionOf?.(version) === gameVersion);
}

/**
 * The version in the name of its installer. Packs write 47.4.10 for Forge's 1.20.1-47.4.10, and the oldest installers
 * repeat the game version at the end.
 */
export async function fullInstallerVersion(
  loader: 'forge' | 'neoforge',
  gameVersion: string,
  chosen: string,
  signal?: AbortSignal,
): Promise<string> {
  const isOfGame = chosen.startsWith(`${gameVersion}-`);
  const isOldest = compareGameVersions(gameVersion, '1.10.2') < 0;
  const isWhole = installersOf(loader, gameVersion).endsWith('/neoforge') || (isOfGame && !isOldest);
  if (isWhole) return checkVersion(chosen);
  const whole = isOfGame ? checkVersion(chosen) : `${gameVersion}-${checkVersion(chosen)}`;
  const versions = await fetchInstallerVersions(loader, gameVersion, signal);
  return versions.find((version) => version === whole || version.startsWith(`${whole}-`)) ?? whole;
}

/** The newest version of a loader for a game version, or undefined. */
export async function fetchLoaderVersion(
  loader: LoaderType,
  gameVersion: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const { fabricMeta, quiltMeta } = services();
  const game = checkVersion(gameVersion);
  if (loader === 'forge' || loader === 'neoforge') {
    return newestVersion(await fetchInstallerVersions(loader, game, signal));
  }
  const lists = { fabric: `${fabricMeta}/v2/versions/loader`, quilt: `${quiltMeta}/v3/versions/loader` };
  try {
    return await fetchNewestVersion(loader, addressOf(lists[loader], game), signal);
  } catch (error) {
    // The status for a game version without this loader.
    if (error instanceof HttpError && [400, 404].includes(error.status)) return undefined;
    throw error;
  }
}
