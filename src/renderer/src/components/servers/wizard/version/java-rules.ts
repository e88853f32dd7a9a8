import type { CachedJavaEntry, JavaCompatibility } from '#shared/types/contract/servers/java';
import type { WizardConfig } from '#shared/types/wizard-config';

/** A runtime to choose from. One that is not downloaded yet has a name such as "jdk-21" as its path. */
export type OfferedJava = Pick<
  CachedJavaEntry,
  'path' | 'version' | 'majorVersion' | 'isQuorlJava' | 'is32Bit'
>;

export const isNotDownloaded = (path: string): boolean => /^jdk-\d+$/.test(path);

const undownloadedJava = (majorVersion: number): OfferedJava => ({
  path: `jdk-${majorVersion}`,
  version: String(majorVersion),
  majorVersion,
  isQuorlJava: true,
});

/** The Java versions that the chosen game version supports. */
export type NeededJava = Pick<JavaCompatibility, 'lowestCompatibleVersion' | 'highestCompatibleVersion'>;

export const isWithin = (major: number, needs: NeededJava | undefined): boolean =>
  !needs || (major >= needs.lowestCompatibleVersion && major <= needs.highestCompatibleVersion);

/**
 * The runtime that the server's next start will use. If it is one of the application's own and does not fit,
 * the start uses another one.
 */
export function javaOfNextStart(
  javaPath: string,
  offered: readonly OfferedJava[],
  needs: NeededJava | undefined,
): string {
  const own = offered.filter(({ isQuorlJava }) => isQuorlJava);
  const isFetched = ({ path }: OfferedJava) => !isNotDownloaded(path);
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
 * All runtimes of this computer, and the required one even if it is not downloaded yet. The application's own
 * runtimes come first.
 */
export function offeredJavas(
  installed: readonly OfferedJava[],
  needed: number | undefined,
  chosenPath: string,
): readonly OfferedJava[] {
  const chosenMajor = isNotDownloaded(chosenPath) ? Number(chosenPath.slice(4)) : undefined;
  const majors = [...new Set([needed, chosenMajor])].filter((major) => major !== undefined);
  const missing = majors.filter(
    (major) => !installed.some((java) => java.isQuorlJava && java.majorVersion === major),
  );
  const rank = ({ isQuorlJava, majorVersion }: OfferedJava) =>
    isQuorlJava ? (majorVersion === needed ? 0 : 1) : 2;
  return [...installed, ...missing.map(undownloadedJava)].sort(
    (one, other) => rank(one) - rank(other) || other.majorVersion - one.majorVersion,
  );
}

/** Who chose a server's Java: the application, or the user, for this server or for an earlier one. */
export type JavaChoiceBy = 'application' | 'user' | 'user earlier';

/**
 * The runtime that should replace the chosen one; undefined when the chosen one stays. Only the application's own
 * runtimes are chosen automatically.
 */
export function replacementJava(
  { javaPath, javaMajorVersion }: Pick<WizardConfig, 'javaPath' | 'javaMajorVersion'>,
  offered: readonly OfferedJava[],
  { needed, fits, by }: { readonly needed: number; readonly fits: boolean; readonly by: JavaChoiceBy },
): OfferedJava | undefined {
  const ofMajor = (major: number | undefined) =>
    offered.find((java) => java.isQuorlJava && java.majorVersion === major);
  // The runtime was downloaded meanwhile.
  if (isNotDownloaded(javaPath)) {
    const fetched = ofMajor(javaMajorVersion);
    if (fetched && fetched.path !== javaPath) return fetched;
  }
  if (javaPath && (by === 'user' || (by === 'user earlier' && fits))) return undefined;
  const best = ofMajor(needed);
  return best?.path === javaPath ? undefined : best;
}
