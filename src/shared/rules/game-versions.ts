/** The game counts by years since 26.1, which some catalogues, and Bedrock servers, write 1.26.1. What follows a hyphen is left out. */
export function normalizeMinecraftVersionIdForModernCompat(version: unknown): string {
  const [id = ''] = String(version ?? '')
    .trim()
    .split('-', 1);
  return /^1\.((?:2[6-9]|[3-9]\d)\.\d+(?:\.\d+)?)/.exec(id)?.[1] ?? id;
}

const numbersOf = (version: string): readonly number[] =>
  normalizeMinecraftVersionIdForModernCompat(version).split('.').map(Number);

/**
 * Negative when `a` is the older game version. NaN when one of them is not made of numbers, such as "24w14a", so that
 * no comparison with it holds. A fourth number, as Bedrock servers have, counts builds of the same version.
 */
export function compareGameVersions(a: string, b: string): number {
  const [one, other] = [numbersOf(a), numbersOf(b)];
  const differences = [0, 1, 2].map((index) => (one[index] ?? 0) - (other[index] ?? 0));
  return differences.find((difference) => difference !== 0) ?? 0;
}
