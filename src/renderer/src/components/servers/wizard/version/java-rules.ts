import type { CachedJavaEntry, JavaCompatibility } from '#shared/types/contract/servers/java';
import type { WizardConfig } from '#shared/types/wizard-config';

/** A runtime that can be chosen. One that the application still has to fetch has no path, only a name. */
export type OfferedJava = Pick<
  CachedJavaEntry,
  'path' | 'version' | 'majorVersion' | 'isQuorlJava' | 'is32Bit'
>;

export const isToFetch = (path: string): boolean => /^jdk-\d+$/.test(path);

const toFetch = (majorVersion: number): OfferedJava => ({
  path: `jdk-${majorVersion}`,
  version: String(majorVersion),
  majorVersion,
  isQuorlJava: true,
});

/** What the chosen version needs. */
export type NeededJava = Pick<JavaCompatibility, 'lowestCompatibleVersion' | 'highestCompatibleVersion'>;

export const isWithin = (major: number, needs: NeededJava | undefined): boolean =>
  !needs || (major >= needs.lowestCompatibleVersion && major <= needs.highestCompatibleVersion);

/**
 * The runtime that the next start of a server takes. Of the application's own, another one takes the place of one that does
 * not run the version.
 */
export function javaOfNextStart(
  javaPath: string,
  offered: readonly OfferedJava[],
  needs: NeededJava | undefined,
): string {
  const own = offered.filter(({ isQuorlJava }) => isQuorlJava);
  const isFetched = ({ path }: OfferedJava) => !isToFetch(path);
  const chosen =
    own.find((java) => `jdk-${java.majorVersion}` === javaPath && isFetched(java)) ??
    offered.find(({ path }) => path === javaPath);
  if (!chosen?.isQuorlJava || isWithin(chosen.majorVersion, needs)) return chosen?.path ?? javaPath;
  const fitting = own
    .filter(({ majorVersion }) => isWithin(majorVersion, needs))
    .sort((one, other) => one.majorVersion - other.majorVersion);
  return (fitting.find(isFetched) ?? fitting[0] ?? chosen).path;
}

/**
 * Every runtime of this computer, and the one that the version needs where the application has not fetched it yet. The
 * application's own come first, among them the needed one.
 */
export function offeredJavas(
  installed: readonly OfferedJava[],
  needed: number | undefined,
  chosenPath: string,
): readonly OfferedJava[] {
  const chosenMajor = isToFetch(chosenPath) ? Number(chosenPath.slice(4)) : undefined;
  const wanted = [...new Set([needed, chosenMajor])].filter((major) => major !== undefined);
  const missing = wanted.filter(
    (major) => !installed.some((java) => java.isQuorlJava && java.majorVersion === major),
  );
  const rank = ({ isQuorlJava, majorVersion }: OfferedJava) =>
    isQuorlJava ? (majorVersion === needed ? 0 : 1) : 2;
  return [...installed, ...missing.map(toFetch)].sort(
    (one, other) => rank(one) - rank(other) || other.majorVersion - one.majorVersion,
  );
}

/**
 * The runtime that takes the place of the chosen one, or nothing when that one stays: because the user has chosen it for
 * this server, or because the version runs with it. A runtime that the application does not look after is never chosen by
 * itself.
 */
export function betterJava(
  { javaPath, javaMajorVersion }: Pick<WizardConfig, 'javaPath' | 'javaMajorVersion'>,
  offered: readonly OfferedJava[],
  { needed, fits, isByHand }: { readonly needed: number; readonly fits: boolean; readonly isByHand: boolean },
): OfferedJava | undefined {
  const ofMajor = (major: number | undefined) =>
    offered.find((java) => java.isQuorlJava && java.majorVersion === major);
  // It has been fetched in the meantime.
  if (isToFetch(javaPath)) {
    const fetched = ofMajor(javaMajorVersion);
    if (fetched && fetched.path !== javaPath) return fetched;
  }
  if (!javaPath) return ofMajor(needed);
  return fits || isByHand ? undefined : ofMajor(needed);
}
