/*
 * Narrows parsed log entries by level and search text: the first line alone decides an entry's
 * level, while the search also looks through its stack trace.
 */
import type { LogEntry, LogLevel } from './log-parser';

export type LevelFilter = 'all' | 'error' | 'warn' | 'info';

/** The number of entries for each level filter, without the search. */
export function countLevels(entries: readonly LogEntry[]): Readonly<Record<LevelFilter, number>> {
  // Debug and other lines are counted too, but show up only in the total, so "all" can exceed
  // error, warn and info together.
  const counts: Record<LogLevel, number> = { error: 0, warn: 0, info: 0, debug: 0, other: 0 };
  for (const { line } of entries) counts[line.level] += 1;
  return { all: entries.length, error: counts.error, warn: counts.warn, info: counts.info };
}

export function filterEntries(
  entries: readonly LogEntry[],
  filter: LevelFilter,
  search: string,
): readonly LogEntry[] {
  const searchText = search.trim().toLowerCase();
  // Without a filter, the same array comes back instead of a copy.
  if (filter === 'all' && !searchText) return entries;
  const hasWanted = ({ raw }: LogEntry['line']) => raw.toLowerCase().includes(searchText);
  return entries.filter(
    ({ line, stack }) =>
      (filter === 'all' || line.level === filter) && (hasWanted(line) || stack.some(hasWanted)),
  );
}

/** The original lines, with all stack traces in full. */
export const linesOf = (entries: readonly LogEntry[]): readonly string[] =>
  entries.flatMap(({ line, stack }) => [line.raw, ...stack.map(({ raw }) => raw)]);
