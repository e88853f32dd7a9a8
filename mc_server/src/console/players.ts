const JOINED = [
  /^\[floodgate\] Floodgate player logged in as (.+?) joined \(UUID: [0-9a-f-]+\)/i,
  /^Player connected:\s+(.+?),\s+xuid:\s*\d+/i,
  /^(.+?)\s+joined the game$/i,
];
const LEFT = [/^(.+?)\s+left the game$/i, /^Player disconnected:\s+(.+?),\s+xuid:/i];

/** Only a line with one of these can be about somebody who comes or goes; the others need no closer look. */
const MAY_TELL = /joined|left the game|player (dis)?connected:/i;

const TIME = String.raw`\d{2}:\d{2}:\d{2}[^\]]*`;
const PREFIXES = [
  TIME,
  String.raw`\d{2}[a-z]{3}\d{4}\s+${TIME}`,
  String.raw`\d{4}-\d{2}-\d{2}[T ]${TIME}`,
  String.raw`[^\]]*/(?:INFO|WARN|ERROR|DEBUG|TRACE)`,
  String.raw`[\w.$ -]+/`,
].map((inside) => new RegExp(String.raw`^\[${inside}\]\s*:?\s*`, 'i'));

/** The last line of a text without its colours and without the time, thread and level that loggers put before it. */
export function normalizeConsoleLine(text: string): string {
  const plain = text.replace(/\x1b\[[\d;]*m/g, '');
  let line = plain.split(/\r?\n/).findLast((part) => part.trim() !== '') ?? '';
  line = line.trim();
  for (let before = ''; before !== line; ) {
    before = line;
    for (const prefix of PREFIXES) line = line.replace(prefix, '');
  }
  return line.replace(/^[:\s]+/, '');
}

/** Chat plugins put a label before the name, as in "Team chat: Mara". */
function stripChatPrefix(name: string): string {
  const [, label = '', rest] = /^([a-z][a-z ]{0,40}):\s+(.+)$/i.exec(name.trim()) ?? [];
  const isLabel = /\b(chat|command|message|emote|whisper|say)\b/i.test(label);
  return (isLabel && rest ? rest : name).trim();
}

/** Whether a text can be a player's name, and so may stand in a console command. */
export const isAcceptablePlayerName = (name: string): boolean => /^[\w .-]{1,32}$/.test(name.trim());

/** Who is online, learned from the lines in which the server tells who comes and goes. */
export class OnlinePlayers {
  readonly #names = new Set<string>();

  /** In the order in which they came. */
  get names(): string[] {
    return [...this.#names];
  }

  clear(): void {
    this.#names.clear();
  }

  track(text: string): void {
    if (!MAY_TELL.test(text)) return;
    const line = normalizeConsoleLine(text);
    const nameIn = (patterns: readonly RegExp[]) => {
      const found = patterns.map((pattern) => pattern.exec(line)?.[1]).find(Boolean);
      return found && stripChatPrefix(found);
    };
    const joined = nameIn(JOINED);
    const left = joined ? undefined : nameIn(LEFT);
    if (joined && isAcceptablePlayerName(joined)) this.#names.add(joined);
    if (left && isAcceptablePlayerName(left)) this.#names.delete(left);
  }
}
