import { DEFAULT_SERVICES } from '../settings/services';

/*
 * The message of the day: the two lines below a server's name in the game. Formatting codes have no width, and
 * letters have different widths.
 */

const SITE = DEFAULT_SERVICES.webDomain;

export const DEFAULT_MOTD_TEMPLATE = `%ServerName%\nSelfHosted with §9${SITE}`;

/** The width of a line in the game's server list, in pixels of the game. */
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

/** The text without codes for colours and styles. */
export const stripMinecraftFormatting = (text: string | undefined): string =>
  CODES.reduce((left, code) => left.replace(code, ''), text ?? '');

export const estimateMinecraftLineWidth = (text: string, bold = false): number =>
  [...text].reduce(
    (width, letter) => width + (MINECRAFT_CHAR_WIDTHS.get(letter) ?? USUAL_WIDTH) + Number(bold),
    0,
  );

/** Removes white space from both ends, also after formatting codes. */
export function trimMinecraftLine(line: string): string {
  for (let left = line.trimEnd(); ; ) {
    const trimmed = left.trimStart().replace(LEADING_CODES_AND_SPACE, '$1');
    if (trimmed === left) return left;
    left = trimmed;
  }
}

/** Adds leading spaces so that the game shows the line in the middle. */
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

/** Fills in the variables of a template. Text from our own template is centred. */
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
