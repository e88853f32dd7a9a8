import { compareGameVersions } from '#shared/rules/game-versions';
import { estimateMinecraftLineWidth, trimMinecraftLine } from '#shared/rules/motd';
import { serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';

/*
 * The message of the day as the game renders it: two lines of text with codes that begin with "§". A colour
 * code resets all styles before it, and the style at the end of a line continues in the next one.
 */

/** The width of a line in the game's own pixels. */
export const LINE_WIDTH = 260;
/** The number of lines that the game shows. */
export const MAX_LINES = 2;

export const MINECRAFT_COLORS = [
  { code: '0', name: 'black', hex: '#000000' },
  { code: '1', name: 'darkblue', hex: '#0000AA' },
  { code: '2', name: 'darkgreen', hex: '#00AA00' },
  { code: '3', name: 'darkaqua', hex: '#00AAAA' },
  { code: '4', name: 'darkred', hex: '#AA0000' },
  { code: '5', name: 'darkpurple', hex: '#AA00AA' },
  { code: '6', name: 'gold', hex: '#FFAA00' },
  { code: '7', name: 'gray', hex: '#AAAAAA' },
  { code: '8', name: 'darkgray', hex: '#555555' },
  { code: '9', name: 'blue', hex: '#5555FF' },
  { code: 'a', name: 'green', hex: '#55FF55' },
  { code: 'b', name: 'aqua', hex: '#55FFFF' },
  { code: 'c', name: 'red', hex: '#FF5555' },
  { code: 'd', name: 'lightpurple', hex: '#FF55FF' },
  { code: 'e', name: 'yellow', hex: '#FFFF55' },
  { code: 'f', name: 'white', hex: '#FFFFFF' },
] as const;

const STYLES = { k: 'obfuscated', l: 'bold', m: 'strikethrough', n: 'underlined', o: 'italic' } as const;

interface MotdStyle extends Partial<Record<(typeof STYLES)[keyof typeof STYLES], true>> {
  readonly color: string;
}

export interface MotdSegment extends MotdStyle {
  /** Never empty, and without codes. */
  readonly text: string;
}

const DEFAULT_STYLE: MotdStyle = { color: '#AAAAAA' };

/** The colour of a text's drop shadow: a quarter of its brightness. */
export const shadowOf = (hex: string): string =>
  hex.replace(/[\da-f]{2}/gi, (channel) =>
    Math.floor(Number.parseInt(channel, 16) / 4)
      .toString(16)
      .padStart(2, '0'),
  );

/**
 * Unknown codes are hidden too, as in the game. The group makes `split` return the codes at the odd
 * positions.
 */
export const MOTD_CODES = /(§x(?:§[\da-f]){6}|§.?)/gi;

/** Other servers send custom colours in a form whose digits the game reads as codes, and the last one wins. */
export const supportsCustomColours = ({
  serverType,
  version = '1.16',
}: Pick<ServerRecord, 'serverType' | 'version'>): boolean => {
  const since = serverKindOf(serverType)?.anyColourSince;
  return since !== undefined && compareGameVersions(version, since) >= 0;
};

/** The style that applies after a code. */
function styleAfter(style: MotdStyle, code: string, hasCustomColours: boolean): MotdStyle {
  if (code.length > 2 && hasCustomColours) return { color: `#${code.slice(2).replaceAll('§', '')}` };
  const letter = code.slice(-1).toLowerCase();
  if (letter === 'r') return DEFAULT_STYLE;
  const colour = MINECRAFT_COLORS.find((one) => one.code === letter);
  if (colour) return { color: colour.hex };
  const name = STYLES[letter as keyof typeof STYLES];
  return name ? { ...style, [name]: true } : style;
}

/** Users type and paste codes and line breaks also as they are written in `server.properties`. */
export const normalizeMotdFromProperties = (typed: string): string =>
  typed.replace(/\\?u00a7/gi, '§').replaceAll('\\n', '\n');

export function parseMotdToLines(
  motd: string,
  hasCustomColours = false,
): readonly (readonly MotdSegment[])[] {
  let style = DEFAULT_STYLE;
  return motd.split('\n').map((line) =>
    line.split(MOTD_CODES).flatMap((part, index): readonly MotdSegment[] => {
      if (index % 2 === 0) return part ? [{ ...style, text: part }] : [];
      style = styleAfter(style, part, hasCustomColours);
      return [];
    }),
  );
}

export const widthOf = (line: readonly MotdSegment[] = []): number =>
  line.reduce((width, { text, bold }) => width + estimateMinecraftLineWidth(text, bold), 0);

const SPACE_WIDTH = 4;

/** Centres each line with leading spaces. */
export const centered = (motd: string): string =>
  motd
    .split('\n')
    .map((line) => {
      const trimmed = trimMinecraftLine(line);
      const free = LINE_WIDTH - widthOf(parseMotdToLines(trimmed)[0]);
      if (!trimmed || free <= 0) return trimmed;
      return ' '.repeat(Math.max(1, Math.round(free / 2 / SPACE_WIDTH))) + trimmed;
    })
    .join('\n');

/** The code of a custom colour; undefined for an invalid one. */
export const hexToMinecraftColorCode = (hex: string): string | undefined =>
  /^#[\da-f]{6}$/i.test(hex) ? `§x${hex.slice(1).toLowerCase().replace(/./g, '§$&')}` : undefined;

interface TextWithSelection {
  readonly text: string;
  /** The selection, or the cursor when both values are equal. */
  readonly start: number;
  readonly end: number;
}

/** Inserts a code at the cursor, or around the selection. */
export function withCode({ text, start, end }: TextWithSelection, code: string): TextWithSelection {
  const chosen = text.slice(start, end);
  const reset = chosen ? '§r' : '';
  return {
    text: text.slice(0, start) + code + chosen + reset + text.slice(end),
    start: start + code.length,
    end: end + code.length,
  };
}
