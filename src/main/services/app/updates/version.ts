interface Version {
  readonly numbers: readonly number[];
  /** What "-beta.1" says; nothing for a release. */
  readonly before: readonly string[];
}

const VERSION = /^v?(\d+)\.(\d+)\.(\d+)(?:-([0-9a-z-]+(?:\.[0-9a-z-]+)*))?(?:\+[0-9a-z.-]+)?$/i;

function parse(text: string): Version {
  const [, major, minor, patch, before] = VERSION.exec(text.trim()) ?? [];
  if (major === undefined) throw new Error(`Invalid Version: ${text}`);
  return { numbers: [major, minor, patch].map(Number), before: before?.split('.') ?? [] };
}

const isNumber = (part: string): boolean => /^\d+$/.test(part);

/** Numbers count as such and come before words. */
function comparePart(one: string, other: string): number {
  if (isNumber(one) && isNumber(other)) return Number(one) - Number(other);
  if (isNumber(one) !== isNumber(other)) return isNumber(one) ? -1 : 1;
  return Number(one > other) - Number(one < other);
}

/** Whether a version comes after another, as semantic versions are ordered. Fails when one is none. */
export function isNewer(version: string, than: string): boolean {
  const [one, other] = [parse(version), parse(than)];
  for (const [place, number] of one.numbers.entries()) {
    const difference = number - (other.numbers[place] ?? 0);
    if (difference) return difference > 0;
  }
  if (!one.before.length || !other.before.length) return !one.before.length && other.before.length > 0;
  for (const [place, part] of one.before.entries()) {
    const counterpart = other.before[place];
    if (counterpart === undefined) return true;
    const difference = comparePart(part, counterpart);
    if (difference) return difference > 0;
  }
  return false;
}
