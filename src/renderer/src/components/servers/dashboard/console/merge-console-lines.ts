import { type LogLine, parseLogLine } from './log-parser';

/** The maximum distance, in lines, between the log and the console. */
const MAX_DISTANCE = 200;

/** The console lines come without trailing spaces, which the log keeps. */
const isSameLine = (one: LogLine, other: LogLine): boolean =>
  one.content.trimEnd() === other.content.trimEnd() && one.timestamp === other.timestamp;

/**
 * Inserts the lines that only the console has into the log, at the right places. The game writes most lines
 * to both, with different prefixes; the reason of a crash is often only in the console.
 */
export function mergeConsoleLines(
  log: readonly string[],
  consoleLines: readonly string[],
): readonly string[] {
  const parse = (raw: string) => parseLogLine(raw, 0);
  const start = Math.max(0, log.length - consoleLines.length - MAX_DISTANCE);
  const logged = log.slice(start).map(parse);
  const fileLines: string[] = []; // in reverse order
  let end = log.length;
  for (const raw of consoleLines.toReversed()) {
    const line = parse(raw);
    let place = end - 1;
    // Lines without a time cannot be told apart from equal ones, so they match only the next line.
    const first = line.timestamp ? Math.max(start, end - MAX_DISTANCE) : Math.max(start, place);
    const isHere = () => {
      const other = logged[place - start];
      return other && isSameLine(line, other);
    };
    while (place >= first && !isHere()) place--;
    if (place < first) {
      fileLines.push(raw);
      continue;
    }
    fileLines.push(...log.slice(place, end).reverse());
    end = place;
  }
  return [...log.slice(0, end), ...fileLines.reverse()];
}

/** The lines that arrived after the host sent the earlier output. */
export function linesSince(
  earlierLines: readonly string[],
  consoleLines: readonly string[],
): readonly string[] {
  for (let lineCount = consoleLines.length; lineCount > 0 && earlierLines.length > 0; lineCount--) {
    const shared = Math.min(lineCount, earlierLines.length);
    const isEarlier = (line: string, place: number) =>
      line === earlierLines[earlierLines.length - shared + place];
    if (consoleLines.slice(lineCount - shared, lineCount).every(isEarlier))
      return consoleLines.slice(lineCount);
  }
  return consoleLines;
}
