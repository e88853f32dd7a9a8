import { compareGameVersions } from '#shared/rules/game-versions';
import type { VersionChoice } from '#shared/rules/loader-versions';

/**
 * Whether a world last played with one version is too new for another. Snapshots are compared by their place
 * in the list.
 */
export function isOlderVersion(
  version: string,
  played: string,
  newestFirst: readonly Pick<VersionChoice, 'version'>[] = [],
): boolean {
  const difference = compareGameVersions(version, played);
  if (difference) return difference < 0;
  const [place = -1, playedPlace = -1] = [version, played].map((id) =>
    newestFirst.findIndex((entry) => entry.version === id),
  );
  return playedPlace >= 0 && place > playedPlace;
}
