import { throwIfAborted } from '#node/cancellation';
import { requestJson, requestText } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { neoForgeLoaderVersionToMinecraftVersion } from '#shared/rules/loader-versions';

/** A version as part of an address or of a file's name. Those of some old games have blanks in them. */
export function checkVersion(version: string): string {
  if (!/^[a-z\d][\w.+ -]*$/i.test(version)) throw new Error(`${JSON.stringify(version)} is not a version`);
  return version;
}

export const addressOf = (base: string, ...parts: readonly string[]): string =>
  [base, ...parts.map(encodeURIComponent)].join('/');

const askJson = (url: string, signal?: AbortSignal) =>
  reliableRetry(() => requestJson(url, { signal }), { signal });

/** The version that an entry of a list names, itself or in the part about the loader or the installer. */
function versionIn(entry: unknown): string | undefined {
  if (typeof entry === 'string') return entry;
  if (typeof entry !== 'object' || entry === null) return undefined;
  const { version, loader, installer } = entry as Readonly<Record<string, unknown>>;
  return versionIn(version ?? loader ?? installer);
}

/** The newest version of a list that begins with it. */
export async function fetchFirstVersion(url: string, signal?: AbortSignal): Promise<string | undefined> {
  return versionIn([await askJson(url, signal)].flat()[0]);
}

const naturally = new Intl.Collator('en', { numeric: true });
const beforeHyphen = (version: string) => version.split('-', 1)[0] ?? '';

/** The newest NeoForge for a game version, and one that is finished if there is any. */
export function chooseNeoForge(versions: readonly string[], gameVersion: string): string | undefined {
  // Since the game counts by years, its first release of a season has no third number, but the loader has.
  const wanted = /^\d{2,}\.\d+$/.test(gameVersion) ? `${gameVersion}.0` : gameVersion;
  const fitting = versions
    .filter((version) => neoForgeLoaderVersionToMinecraftVersion(version) === wanted)
    .sort((a, b) => naturally.compare(beforeHyphen(b), beforeHyphen(a)));
  return fitting.find((version) => !version.includes('-')) ?? fitting[0];
}

/** The newest Forge for a game version, from one list of all or from one for each game version. */
export function chooseForge(catalogue: unknown, gameVersion: string): string | undefined {
  const { versions, ...byGame } = (catalogue ?? {}) as Readonly<Record<string, unknown>>;
  const isFitting = (version: unknown): version is string =>
    typeof version === 'string' && (!versions || version.startsWith(`${gameVersion}-`));
  return [versions ?? byGame[gameVersion]].flat().filter(isFitting).at(-1);
}

/** The newest version of a loader for a game version, or nothing when there is none or nobody tells. */
export async function fetchLoaderVersion(
  loader: string,
  gameVersion: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const { fabricMeta, quiltMeta, neoForgeMaven, forgeFiles } = services();
  try {
    const game = checkVersion(gameVersion);
    switch (loader) {
      case 'fabric':
        return await fetchFirstVersion(addressOf(`${fabricMeta}/v2/versions/loader`, game), signal);
      case 'quilt':
        return await fetchFirstVersion(addressOf(`${quiltMeta}/v3/versions/loader`, game), signal);
      case 'neoforge': {
        const url = `${neoForgeMaven}/releases/net/neoforged/neoforge/maven-metadata.xml`;
        const text = await reliableRetry(() => requestText(url, { signal }), { signal });
        return chooseNeoForge(
          Array.from(text.matchAll(/<version>([^<]+)<\/version>/g), ([, version = '']) => version.trim()),
          game,
        );
      }
      case 'forge':
        return chooseForge(
          await askJson(`${forgeFiles}/maven/net/minecraftforge/forge/maven-metadata.json`, signal),
          game,
        );
      default:
        return undefined;
    }
  } catch (error) {
    throwIfAborted(signal);
    console.error('[installLoader] fetchLoaderVersion error:', error);
    return undefined;
  }
}
