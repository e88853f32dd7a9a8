/*
 * Brings runtimes from three sources into one shape, then keeps the first entry for each path. The
 * order of the sources therefore decides whose details survive.
 */
import type { InstalledJava } from '#node/java/managed-folder';
import { roughJavaMajorOf } from '#shared/rules/java-versions';
import type { DiagnosedJava } from '#shared/types/contract/app/diagnostics';
import type { CachedJavaEntry } from '#shared/types/contract/servers/java';

/**
 * Lists each Java runtime once. The default runtime comes first, then the cached list, then the runtimes
 * that this application installed.
 */
export function mergeRuntimes(
  byDefault: InstalledJava | undefined,
  cached: readonly CachedJavaEntry[],
  managed: readonly InstalledJava[],
): readonly DiagnosedJava[] {
  // Cached entries bring their own major version; for the others it is derived from the version
  // text, so 1.8.0_1 gives 8.
  const all: readonly DiagnosedJava[] = [
    ...(byDefault ? [byDefault] : []).map(({ path, version }) => ({
      path,
      version,
      majorVersion: roughJavaMajorOf(version),
      isDefault: true,
      isQuorlJava: false,
    })),
    ...cached.map(({ path, version, majorVersion, isQuorlJava = false }) => ({
      path,
      version: version || 'Unknown',
      majorVersion,
      isDefault: false,
      isQuorlJava,
    })),
    ...managed.map(({ path, version }) => ({
      path,
      version,
      majorVersion: roughJavaMajorOf(version),
      isDefault: false,
      isQuorlJava: true,
    })),
  ];
  const firsts = new Map<string, DiagnosedJava>();
  // Paths are compared as exact strings, so two spellings of one folder stay separate. The map
  // keeps insertion order, which leaves the default first.
  for (const java of all) if (!firsts.has(java.path)) firsts.set(java.path, java);
  return [...firsts.values()];
}
