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

/** Whether an operator has stopped the server in the game: "[Mara: Stopping the server]". */
export const isStoppedByOperator = (line: string): boolean =>
  line.includes(': Stopping the server]') &&
  /^\[[^[\]]{1,80}: Stopping the server\]$/.test(normalizeLogLine(line));

/** Only Bedrock servers begin their lines in this way. */
const BEDROCK_VERSION = /^\[\d{4}-\d\d-\d\d [\d:]+ INFO\] Version: (\d+(?:\.\d+){3})\s*$/;

/** The game version that a server prints at its start, such as "1.21.6 Release Candidate 1". */
export const readGameVersion = (line: string): string | undefined =>
  line.includes('Starting minecraft server version')
    ? /^Starting minecraft server version (.+)/.exec(normalizeLogLine(line))?.[1]
    : BEDROCK_VERSION.exec(line)?.[1];

const ADDRESS_UNKNOWN = /can(?:no|')t assign requested address/i;
/** The other reasons why a game cannot open its port, in English or as the numbers of Linux and macOS. */
const PORT_REFUSED = /address already in use|permission denied|failed with error\(-(?:13|48|98)\)/i;
/** The address in "server-ip". Without one, the game prints "*". */
const HAS_ADDRESS = /Starting Minecraft server on (?!\*|0\.0\.0\.0|127\.|localhost|::1?:)\S/;

/**
 * Whether a game that could not open its port was given the address of another computer. Java can report the reason
 * in any language, so an unknown reason counts if the game was given an address.
 */
export function isAddressForeign(lines: readonly string[]): boolean {
  const isPrinted = (form: RegExp) => lines.some((line) => form.test(line));
  return isPrinted(ADDRESS_UNKNOWN) || (isPrinted(HAS_ADDRESS) && !isPrinted(PORT_REFUSED));
}
