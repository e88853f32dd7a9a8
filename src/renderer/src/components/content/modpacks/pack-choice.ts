import { mcVersionStringsCompatible } from '#shared/rules/content-compatibility';
import type { LoaderType } from '#shared/types/server-record';
import { versionsToShow } from '../shared/version-rules';
import type { PackVersion } from './pack-versions';

/** The game versions and loaders that a modpack must support. An empty list allows any. */
export interface Fit {
  readonly gameVersions: readonly string[];
  readonly loaders: readonly LoaderType[];
}

export const versionsFor = (versions: readonly PackVersion[], { gameVersions, loaders }: Fit) =>
  versions.filter(
    (version) =>
      (loaders.length === 0 || version.loaders.some((loader) => loaders.includes(loader))) &&
      (gameVersions.length === 0 ||
        gameVersions.some((game) =>
          version.gameVersions.some((own) => mcVersionStringsCompatible(game, own)),
        )),
  );

/** The newest stable version, or the newest one if none is stable. */
export function proposedVersion(versions: readonly PackVersion[]): PackVersion | undefined {
  const newestFirst = versionsToShow(versions, { search: '', showsUnstable: true, order: 'latest' });
  const best = newestFirst.find(({ stability }) => stability === 'release') ?? newestFirst[0];
  return versions.find(({ versionId }) => versionId === best?.versionId);
}
