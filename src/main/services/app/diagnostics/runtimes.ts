import type { InstalledJava } from '#node/java/managed-folder';
import type { DiagnosedJava } from '#shared/types/contract/app/diagnostics';
import type { CachedJavaEntry } from '#shared/types/contract/servers/java';

/** 17 for "17.0.9", 8 for "1.8.0_392", 0 where there is no number. */
const majorOf = (version: string): number => Number.parseInt(version.replace(/^1\.(?=\d)/, ''), 10) || 0;

/** Each runtime once, as the first of those sees it that know it: the system, the list of those found, our own folder. */
export function mergeRuntimes(
  byDefault: InstalledJava | undefined,
  cached: readonly CachedJavaEntry[],
  managed: readonly InstalledJava[],
): readonly DiagnosedJava[] {
  const all: readonly DiagnosedJava[] = [
    ...(byDefault ? [byDefault] : []).map(({ path, version }) => ({
      path,
      version,
      majorVersion: majorOf(version),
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
      majorVersion: majorOf(version),
      isDefault: false,
      isQuorlJava: true,
    })),
  ];
  const firsts = new Map<string, DiagnosedJava>();
  for (const java of all) if (!firsts.has(java.path)) firsts.set(java.path, java);
  return [...firsts.values()];
}
