import { normalizeLogLine, physicalLines } from './console-line';

/**
 * Java Edition: `Done (12.345s)! For help, type "help"`. The oldest servers name no time or count nanoseconds, some
 * systems write a comma, and up to 1.12 `or "?"` follows. Plugins and proxies say "Done" too, but not the rest.
 */
const JAVA = /^Done(?: \([^)]{1,40}\))?! For help, type "help"/;
const BEDROCK = /^Server started\.$/;

/** Whether a console message, which may hold several lines, tells that the server is ready for players. */
export const isStartupCompleteLine = (message: string): boolean =>
  physicalLines(message).some((line) => {
    const text = normalizeLogLine(line);
    return JAVA.test(text) || BEDROCK.test(text);
  });

/** The game version that a Java server names when it starts, in its own words, such as "1.21.6 Release Candidate 1". */
export const readGameVersion = (line: string): string | undefined =>
  line.includes('Starting minecraft server version')
    ? /^Starting minecraft server version (.+)/.exec(normalizeLogLine(line))?.[1]
    : undefined;
