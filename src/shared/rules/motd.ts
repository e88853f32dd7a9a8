import { DEFAULT_SERVICES } from '../settings/services';

/*
 * The message of the day: the two lines that the game shows below a server's name. Its formatting codes take no room,
 * and its letters are of different widths.
 */

const SITE = DEFAULT_SERVICES.webDomain;

export const DEFAULT_MOTD_TEMPLATE = `%ServerName%\nSelfHosted with §9${SITE}`;

/** How wide the game draws a line in its list of servers, in its own pixels. */
const LINE_WIDTH = 260;
const SPACE_WIDTH = 4;
const USUAL_WIDTH = 6;

const WIDTHS: Readonly<Record<number, string>> = {
  2: '!,.:;|i',
  3: "'`l",
  4: ' []It',
  5: '"()*<>{}fk',
  7: '@~',
};
const MINECRAFT_CHAR_WIDTHS: ReadonlyMap<string, number> = new Map(
  Object.entries(WIDTHS).flatMap(([width, letters]) =>
    [...letters].map((letter) => [letter, Number(width)] as const),
  ),
);

const CODE = '[\\da-fk-or]';
const HEX = '§x(?:§[\\da-f]){6}';
const ANY_CODE = `(?:${HEX}|§${CODE})`;

const CODES: readonly RegExp[] = [HEX, `§${CODE}`, `\\\\u00a7${CODE}`].map(
  (pattern) => new RegExp(pattern, 'gi'),
);
const LEADING_CODES_AND_SPACE = new RegExp(`^(${ANY_CODE}+)\\s+`, 'i');

/** The plain text, without codes for colours and styles. */
export const stripMinecraftFormatting = (text: string | undefined): string =>
  CODES.reduce((left, code) => left.replace(code, ''), text ?? '');

export const estimateMinecraftLineWidth = (text: string, bold = false): number =>
  [...text].reduce(
    (width, letter) => width + (MINECRAFT_CHAR_WIDTHS.get(letter) ?? USUAL_WIDTH) + Number(bold),
    0,
  );

/** Takes the white space off both ends, also where codes stand before it. */
export function trimMinecraftLine(line: string): string {
  for (let left = line.trimEnd(); ; ) {
    const trimmed = left.trimStart().replace(LEADING_CODES_AND_SPACE, '$1');
    if (trimmed === left) return left;
    left = trimmed;
  }
}

/** Puts spaces before a line, so that the game shows it in the middle. */
export function centerMinecraftText(line: string, maxPixelWidth = LINE_WIDTH): string {
  const trimmed = trimMinecraftLine(line);
  const width = estimateMinecraftLineWidth(stripMinecraftFormatting(trimmed), /§l/i.test(trimmed));
  const free = maxPixelWidth - width;
  if (!trimmed || free <= 0) return trimmed;
  return ' '.repeat(Math.max(1, Math.round(free / 2 / SPACE_WIDTH))) + trimmed;
}

const TYPE_LABELS: Readonly<Record<string, string>> = { '': 'Minecraft', neoforge: 'NeoForge' };

function typeLabelOf(serverType: string): string {
  const type = serverType.trim().toLowerCase();
  return TYPE_LABELS[type] ?? type.charAt(0).toUpperCase() + type.slice(1);
}

interface MotdVariables {
  readonly serverName?: string | null;
  readonly serverType?: string | null;
}

/** Fills a template. Our own one, and what was made of it, is centred. */
export function formatMotdWithVariables(
  template: string | undefined,
  { serverName, serverType }: MotdVariables,
): string {
  let motd = template ?? '';
  if (serverName != null)
    motd = motd.replace(/%servername%/gi, () => serverName.trim() || 'Minecraft Server');
  if (serverType != null) motd = motd.replace(/%servertype%/gi, () => typeLabelOf(serverType));
  if (!motd.includes(SITE)) return motd;
  return motd
    .split(/\r?\n/)
    .map((line) => centerMinecraftText(line))
    .join('\n');
}
