import { estimateMinecraftLineWidth, trimMinecraftLine } from '#shared/rules/motd';
import type { ServerRecord } from '#shared/types/server-record';

/*
 * The message of the day as the game draws it: a text of two lines, whose codes begin with "§". A colour ends all styles
 * before it, and what is in force at the end of a line goes on in the next one.
 */

/** How wide the game draws a line, in its own pixels. */
export const LINE_WIDTH = 260;
/** What the game shows of a message. */
export const MOST_LINES = 2;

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

/** The drop shadow of a text: its colour at a quarter of the light. */
export const shadowOf = (hex: string): string =>
  hex.replace(/[\da-f]{2}/gi, (channel) =>
    Math.floor(Number.parseInt(channel, 16) / 4)
      .toString(16)
      .padStart(2, '0'),
  );

/** A code that says nothing to the game is not shown either. */
export const MOTD_CODES = /(§x(?:§[\da-f]){6}|§.?)/gi;

/** Only Paper sends colours of one's own; other servers send the codes in them, of which the last one counts. */
export const knowsOwnColours = ({ serverType }: Pick<ServerRecord, 'serverType'>): boolean =>
  serverType === 'paper';

/** The style behind a code. */
function styleAfter(style: MotdStyle, code: string, hasOwnColours: boolean): MotdStyle {
  if (code.length > 2 && hasOwnColours) return { color: `#${code.slice(2).replaceAll('§', '')}` };
  const letter = code.slice(-1).toLowerCase();
  if (letter === 'r') return DEFAULT_STYLE;
  const colour = MINECRAFT_COLORS.find((one) => one.code === letter);
  if (colour) return { color: colour.hex };
  const name = STYLES[letter as keyof typeof STYLES];
  return name ? { ...style, [name]: true } : style;
}

/** What `server.properties` may hold in escaped form, as it is meant. */
export const normalizeMotdFromProperties = (raw: string): string =>
  raw
    .replace(/\\?u00a7/gi, '§')
    .replaceAll('\\n', '\n')
    // The game writes a backslash before these when it stores the file.
    .replace(/\\(?=[:=#!])/g, '');

export function parseMotdToLines(motd: string, hasOwnColours = false): readonly (readonly MotdSegment[])[] {
  let style = DEFAULT_STYLE;
  return normalizeMotdFromProperties(motd)
    .split('\n')
    .map((line) =>
      line.split(MOTD_CODES).flatMap((part, index): readonly MotdSegment[] => {
        if (index % 2 === 0) return part ? [{ ...style, text: part }] : [];
        style = styleAfter(style, part, hasOwnColours);
        return [];
      }),
    );
}

export const widthOf = (line: readonly MotdSegment[] = []): number =>
  line.reduce((width, { text, bold }) => width + estimateMinecraftLineWidth(text, bold), 0);

const SPACE_WIDTH = 4;

/** Puts each line in the middle, by spaces before it. */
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

/** The code of a colour of one's own; nothing for what is no colour. */
export const hexToMinecraftColorCode = (hex: string): string | undefined =>
  /^#[\da-f]{6}$/i.test(hex) ? `§x${hex.slice(1).toLowerCase().replace(/./g, '§$&')}` : undefined;

interface Written {
  readonly text: string;
  /** What is selected, or where the cursor stands. */
  readonly start: number;
  readonly end: number;
}

/** Puts a code at the cursor, or around what is selected. */
export function withCode({ text, start, end }: Written, code: string): Written {
  const chosen = text.slice(start, end);
  const reset = chosen ? '§r' : '';
  return {
    text: text.slice(0, start) + code + chosen + reset + text.slice(end),
    start: start + code.length,
    end: end + code.length,
  };
}
