import type { ServerRecord } from '#shared/types/server-record';

interface ParsedVersion {
  readonly raw: string;
  /** 1, 20 and 4 of "v1.20.4-pre1". */
  readonly numbers: readonly number[];
  /** What follows them: "-pre1". */
  readonly suffix: string;
}

const textOf = (value: unknown): string => String(value ?? '').trim();

export function parseVersion(value: unknown): ParsedVersion {
  const raw = textOf(value);
  const text = raw.replace(/^v\.?/i, '');
  const run = /^\d+(?:\.\d+)*/.exec(text)?.[0] ?? '';
  return { raw, numbers: run ? run.split('.').map(Number) : [], suffix: text.slice(run.length) };
}

/** pre2 before pre10, whatever the letter case. */
const natural = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

/** Oldest first; a release follows its own pre-releases. Texts without a number come before all others. */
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

/** The versions that the servers run, each once, the oldest first. */
export const extractUniqueServerVersions = (
  servers: readonly Pick<ServerRecord, 'version'>[],
): readonly string[] =>
  [...new Set(servers.map(({ version }) => textOf(version)))].filter(Boolean).sort(compareVersions);
