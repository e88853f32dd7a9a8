import { normalizeLogLine, physicalLines } from './console-line';

/**
 * Java Edition: `Done (12.345s)! For help, type "help"`. The oldest servers print no time or use nanoseconds, some
 * systems print a comma, and up to 1.12 `or "?"` follows. Plugins and proxies also print "Done", but not the rest.
 */
const JAVA = /^Done(?: \([^)]{1,40}\))?! For help, type "help"/;
const BEDROCK = /^Server started\.$/;

/** Whether a console message, possibly with several lines, reports that players can join. */
export const isStartupCompleteLine = (message: string): boolean =>
  physicalLines(message).some((line) => {
    const text = normalizeLogLine(line);
    return JAVA.test(text) || BEDROCK.test(text);
  });

/** The game version that a Java server prints at its start, such as "1.21.6 Release Candidate 1". */
export const readGameVersion = (line: string): string | undefined =>
  line.includes('Starting minecraft server version')
    ? /^Starting minecraft server version (.+)/.exec(normalizeLogLine(line))?.[1]
    : undefined;
