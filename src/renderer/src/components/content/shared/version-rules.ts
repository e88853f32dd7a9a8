import { modLoadersAmong } from '#shared/rules/catalogue-records';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type { ContentFile } from '#shared/types/content';

/** Sorted by game version, or with the latest file first. */
export type VersionOrder = 'latest' | 'newestGame' | 'oldestGame';

interface VersionFilter {
  readonly search: string;
  readonly showsUnstable: boolean;
  readonly order: VersionOrder;
}

const newestGameOf = ({ gameVersions }: ContentFile): string =>
  gameVersions.toSorted(compareNewestFirst)[0] ?? '';

const latestFirst = (one: ContentFile, other: ContentFile): number =>
  other.publishedAt - one.publishedAt ||
  Number(other.stability === 'release') - Number(one.stability === 'release');

/** Identifies equal files by their digest or, without one, by their name. */
const contentOf = ({ digests, fileName }: ContentFile): string =>
  (digests.sha512 ?? digests.sha1 ?? fileName).toLowerCase();

/** The files to show in a version list. Catalogues may list the same file once for each loader. */
export function versionsToShow(
  files: readonly ContentFile[],
  { search, showsUnstable, order }: VersionFilter,
): readonly ContentFile[] {
  const byContent = new Map<string, ContentFile>();
  for (const file of files.toSorted(latestFirst)) {
    const content = contentOf(file);
    if (!byContent.has(content)) byContent.set(content, file);
  }
  const words = search.trim().toLowerCase();
  const shown = [...byContent.values()].filter(
    ({ stability, versionName, name, gameVersions, loaders }) =>
      (showsUnstable || stability === 'release') &&
      [versionName, name, stability, ...gameVersions, ...modLoadersAmong(loaders)].some((text) =>
        text.toLowerCase().includes(words),
      ),
  );
  if (order === 'latest') return shown;
  const direction = order === 'newestGame' ? 1 : -1;
  return shown.toSorted(
    (one, other) => direction * compareNewestFirst(newestGameOf(one), newestGameOf(other)),
  );
}

/** "1.21.8 +3": the wanted version, or else the newest, and the number of others. */
export function gameVersionsText(gameVersions: readonly string[], chosenVersion?: string): string {
  const sorted = gameVersions.toSorted(compareNewestFirst);
  const first = sorted.find((version) => version === chosenVersion) ?? sorted[0];
  return [first, sorted.length > 1 && `+${sorted.length - 1}`].filter(Boolean).join(' ');
}
