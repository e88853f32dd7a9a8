import type { ServerRecord } from '#shared/types/server-record';

interface ParsedVersion {
  readonly raw: string;
  /** The numbers 1, 20 and 4 of "v1.20.4-pre1". */
  readonly numbers: readonly number[];
  /** The text after the numbers: "-pre1". */
  readonly suffix: string;
}

const textOf = (value: unknown): string => String(value ?? '').trim();

export function parseVersion(value: unknown): ParsedVersion {
  const raw = textOf(value);
  const text = raw.replace(/^v\.?/i, '');
  const run = /^\d+(?:\.\d+)*/.exec(text)?.[0] ?? '';
  return { raw, numbers: run ? run.split('.').map(Number) : [], suffix: text.slice(run.length) };
}

/** Sorts pre2 before pre10 and ignores letter case. */
const natural = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Oldest first; pre-releases come before their release. Texts without a number come first. */
export function compareVersions(one: unknown, other: unknown): number {
  const [a, b] = [parseVersion(one), parseVersion(other)];
  if (a.raw === b.raw) return 0;
  if (!a.numbers.length && !b.numbers.length) return natural.compare(a.raw, b.raw);
  if (!a.numbers.length || !b.numbers.length) return a.numbers.length - b.numbers.length;
  for (let place = 0; place < Math.max(a.numbers.length, b.numbers.length); place++) {
    const difference = (a.numbers[place] ?? 0) - (b.numbers[place] ?? 0);
    if (difference) return difference;
  }
  if (a.suffix && b.suffix) return natural.compare(a.suffix, b.suffix);
  return Number(!a.suffix) - Number(!b.suffix);
}

/** The distinct versions of the servers, oldest first. */
export const extractUniqueServerVersions = (
  servers: readonly Pick<ServerRecord, 'version'>[],
): readonly string[] =>
  [...new Set(servers.map(({ version }) => textOf(version)))].filter(Boolean).sort(compareVersions);
