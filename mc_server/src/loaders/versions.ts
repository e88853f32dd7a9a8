import { namingSilent } from '#node/failure';
import { HttpError, requestJson, requestText } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { newestVersion } from '#shared/rules/loader-versions';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { LoaderType } from '#shared/types/server-record';

/** A version as part of an address or of a file's name. Those of some old games have blanks in them. */
export function checkVersion(version: string): string {
  if (!/^[a-z\d][\w.+ -]*$/i.test(version)) throw new Error(`${JSON.stringify(version)} is not a version`);
  return version;
}

export const addressOf = (base: string, ...parts: readonly string[]): string =>
  [base, ...parts.map(encodeURIComponent)].join('/');

/** The version that an entry of a list names, itself or in the part about the loader or the installer. */
function versionIn(entry: unknown): string | undefined {
  if (typeof entry === 'string') return entry;
  if (typeof entry !== 'object' || entry === null) return undefined;
  const { version, loader, installer } = entry as Readonly<Record<string, unknown>>;
  return versionIn(version ?? loader ?? installer);
}

/** Asks those who make a loader. The player reads their name when they do not answer. */
const askMakers = <Answer>(
  loader: keyof typeof SERVER_KINDS,
  ask: () => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> =>
  reliableRetry(ask, { signal }).catch((error) => {
    throw namingSilent(SERVER_KINDS[loader].label, error);
  });

/** The newest version of a list as the services of Fabric and Quilt have them. */
export async function fetchNewestVersion(
  loader: 'fabric' | 'quilt',
  url: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const list = await askMakers(loader, () => requestJson(url, { signal }), signal);
  return newestVersion([list].flat().flatMap((entry) => versionIn(entry) ?? []));
}

/**
 * The folder with the installers of Forge or NeoForge for a game version. Those of NeoForge for 1.20.1 were made before
 * it had a name of its own.
 */
export function installersOf(loader: 'forge' | 'neoforge', gameVersion: string): string {
  const { forgeMaven, neoForgeMaven } = services();
  if (loader === 'forge') return `${forgeMaven}/net/minecraftforge/forge`;
  return `${neoForgeMaven}/releases/net/neoforged/${gameVersion === '1.20.1' ? 'forge' : 'neoforge'}`;
}

/** The versions for a game version in the list that stands beside the installers. */
async function fetchInstallerVersions(
  loader: 'forge' | 'neoforge',
  gameVersion: string,
  signal?: AbortSignal,
): Promise<string[]> {
  const url = `${installersOf(loader, gameVersion)}/maven-metadata.xml`;
  const text = await askMakers(loader, () => requestText(url, { signal }), signal);
  const versions = Array.from(text.matchAll(/<version>([^<]+)<\/version>/g), ([, version = '']) =>
    version.trim(),
  );
  return versions.filter((version) => SERVER_KINDS[loader].gameVersionOf?.(version) === gameVersion);
}

/**
 * A chosen version as its installer is called. Packs name Forge 47.4.10, which is 1.20.1-47.4.10 there, and for the
 * oldest games the game version stands behind it once more.
 */
export async function fullInstallerVersion(
  loader: 'forge' | 'neoforge',
  gameVersion: string,
  chosen: string,
  signal?: AbortSignal,
): Promise<string> {
  const isWhole =
    installersOf(loader, gameVersion).endsWith('/neoforge') || chosen.startsWith(`${gameVersion}-`);
  if (isWhole) return checkVersion(chosen);
  const whole = `${gameVersion}-${checkVersion(chosen)}`;
  const versions = await fetchInstallerVersions(loader, gameVersion, signal);
  return versions.find((version) => version === whole || version.startsWith(`${whole}-`)) ?? whole;
}

/** The newest version of a loader for a game version, or nothing when there is none. */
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
    // The answer for a game version that the loader does not serve.
    if (error instanceof HttpError && [400, 404].includes(error.status)) return undefined;
    throw error;
  }
}
