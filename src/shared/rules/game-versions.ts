/**
 * Since 26.1, game versions begin with the year, but some catalogues and Bedrock servers write 1.26.1. Removes that
 * prefix and any text after a hyphen.
 */
export function normalizeMinecraftVersionIdForModernCompat(version: unknown): string {
  const [id = ''] = String(version ?? '')
    .trim()
    .split('-', 1);
  return /^1\.((?:2[6-9]|[3-9]\d)\.\d+(?:\.\d+)?)/.exec(id)?.[1] ?? id;
}

const numbersOf = (version: string): readonly number[] =>
  normalizeMinecraftVersionIdForModernCompat(version).split('.').map(Number);

/**
 * Negative when `a` is older. NaN when a version is not numeric, such as "24w14a", so that every comparison is false.
 * A fourth number, as in Bedrock versions, is only a build number.
 */
export function compareGameVersions(a: string, b: string): number {
  const [one, other] = [numbersOf(a), numbersOf(b)];
  const differences = [0, 1, 2].map((index) => (one[index] ?? 0) - (other[index] ?? 0));
  return differences.find((difference) => difference !== 0) ?? 0;
}
