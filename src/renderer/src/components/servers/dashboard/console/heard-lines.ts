import { type LogLine, parseLogLine } from './log-parser';

/** How many lines a log may be ahead of the console, or have for itself. */
const REACH = 200;

/** The console comes without the blanks at the end of a line, which the log keeps. */
const saySame = (one: LogLine, other: LogLine): boolean =>
  one.content.trimEnd() === other.content.trimEnd() && one.timestamp === other.timestamp;

/**
 * Puts the lines that only the console has among those of the log, where they were said. The game writes most lines to
 * both, with different words before its message; why it crashed often stands in the console alone.
 */
export function withHeardLines(log: readonly string[], heard: readonly string[]): readonly string[] {
  const parse = (raw: string) => parseLogLine(raw, 0);
  const start = Math.max(0, log.length - heard.length - REACH);
  const logged = log.slice(start).map(parse);
  const found: string[] = []; // the last one first
  let end = log.length;
  for (const raw of heard.toReversed()) {
    const line = parse(raw);
    let place = end - 1;
    // Only a line with its time can be told from others like it.
    const first = line.timestamp ? Math.max(start, end - REACH) : Math.max(start, place);
    const isHere = () => {
      const other = logged[place - start];
      return other && saySame(line, other);
    };
    while (place >= first && !isHere()) place--;
    if (place < first) {
      found.push(raw);
      continue;
    }
    found.push(...log.slice(place, end).reverse());
    end = place;
  }
  return [...log.slice(0, end), ...found.reverse()];
}

/** What has come since the host told what the console said. */
export function saidSince(told: readonly string[], heard: readonly string[]): readonly string[] {
  for (let known = heard.length; known > 0 && told.length > 0; known--) {
    const shared = Math.min(known, told.length);
    const isTold = (line: string, place: number) => line === told[told.length - shared + place];
    if (heard.slice(known - shared, known).every(isTold)) return heard.slice(known);
  }
  return heard;
}
