import { normalizeLogLine } from './console-line';

/** A player event in a console line. */
export interface PlayerEvent {
  readonly kind: 'joined' | 'left';
  readonly name: string;
  /** Set for a message to the players, in which teams and plugins can change the name. */
  readonly isMessage?: true;
  /** The id of a Bedrock player who joined: an XUID, or a UUID when Floodgate has admitted the player. */
  readonly bedrockId?: string;
}

/** The first group is the name, the second one the id of a Bedrock player. */
const FORMS: readonly (readonly [form: RegExp, event: Pick<PlayerEvent, 'kind' | 'isMessage'>])[] = [
  [
    /^\[floodgate\] Floodgate player logged in as (.{1,80}?) joined \(UUID: ([\da-f-]+)\)/i,
    { kind: 'joined' },
  ],
  [/^Player connected:\s+(.{1,80}?),\s+xuid:\s*(\d*)/i, { kind: 'joined' }],
  // Mara[/127.0.0.1:50000] logged in with entity id 42
  [/^(\S{1,80}?)\[.*\] logged in with entity id\b/i, { kind: 'joined' }],
  // After a change of name, the first message also contains the old name. Names contain no spaces here, unlike the
  // messages of "/me" and about deaths, in which players choose the last words.
  [
    /^(\S{1,80})(?:\s+\(formerly known as [^()]{1,32}\))?\s+joined the game\.?$/i,
    { kind: 'joined', isMessage: true },
  ],
  // These names may contain spaces, because Floodgate can keep them. Only an online player with this name is removed.
  [/^(.{1,80}?)\s+lost connection:/i, { kind: 'left' }],
  [/^Player disconnected:\s+(.{1,80}?),\s+xuid:/i, { kind: 'left' }],
  [/^(.{1,80}?)\s+left the game\.?$/i, { kind: 'left', isMessage: true }],
];

/**
 * Chat plugins add a label, as in "Team chat: Mara joined the game". It is short, so that a mob's name in a message
 * about a death cannot imitate it.
 */
const CHAT_LABEL =
  /^(?=[a-z ]*\b(?:chat|command|message|emote|whisper|say)\b)[a-z]{1,40}(?: [a-z]{1,40}){0,2}:\s+/i;

/** A quick test: only lines with one of these texts can contain a player event. */
const MAY_CONTAIN_EVENT = /joined|logged in with|left the game|lost connection:|player (?:dis)?connected:/i;

export const isValidPlayerName = (name: string): boolean => /^\*?(?! )[\w .-]{1,32}$/.test(name.trim());

/** Reads the player event of a raw console line, or returns undefined. */
export function readPlayerEvent(line: string): PlayerEvent | undefined {
  if (!MAY_CONTAIN_EVENT.test(line)) return undefined;
  const text = normalizeLogLine(line);
  const message = text.replace(CHAT_LABEL, '');
  for (const [form, event] of FORMS) {
    const [, name, bedrockId] = form.exec(event.isMessage ? message : text) ?? [];
    if (name) return isValidPlayerName(name) ? { ...event, name: name.trim(), bedrockId } : undefined;
  }
  return undefined;
}

/** The first line of the answer to the command "list". */
export interface PlayerCount {
  readonly count: number;
  readonly max: number;
  /** Empty when the names are on the next line. */
  readonly names: string;
}

const COUNT = /^There are\s+(\d+)(?:\s+of\s+a\s+max\s+(?:of\s+)?|\/)(\d+)\s+players\s+online:\s*(.*)$/i;

export function readPlayerCount(line: string): PlayerCount | undefined {
  const [, count, max, names = ''] = COUNT.exec(normalizeLogLine(line)) ?? [];
  return count ? { count: Number(count), max: Number(max), names } : undefined;
}

/** The names in "Steve, Alex", without ranks and other additions in brackets. */
export const parsePlayerNamesFromList = (text: string): string[] =>
  text
    .split(',')
    .map((part) =>
      part
        .replace(/\([^)]*\)|\[[^\]]*\]/g, '')
        .trim()
        .replace(/^["']|["']$/g, '')
        .trim(),
    )
    .filter(isValidPlayerName);
