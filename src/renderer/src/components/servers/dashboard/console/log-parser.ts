import { LOG_DATE } from '#shared/rules/console-line';
import { isJavaExceptionLine, isJavaStackFrameLine } from '../../../../lib/log-lines';

/** The severity of a line. "other" is for lines without a level, such as a banner or a tree. */
export type LogLevel = 'error' | 'warn' | 'info' | 'debug' | 'other';

export interface LogLine {
  /** The running number that identifies the line. The user sees it counted from one. */
  readonly index: number;
  /** The original text. */
  readonly raw: string;
  readonly level: LogLevel;
  readonly timestamp?: string;
  /** The message without the logger's prefix. */
  readonly content: string;
}

/** A line and its stack trace, without empty lines. */
export interface LogEntry {
  readonly line: LogLine;
  readonly stack: readonly LogLine[];
}

/** Forge and Bedrock also write the date: [05Jan2024 12:34:56.789] and [2024-01-05 12:34:56:789 INFO] */
const TIME = String.raw`${LOG_DATE}?\d{2}:\d{2}:\d{2}(?:[.:,]\d+)?`;
const LEVEL = '(?:INFO|NOTICE|WARN|WARNING|ERROR|SEVERE|FATAL|DEBUG|TRACE)';

/**
 * The prefix of a message, with its level or thread. A prefix that does not end in a colon must contain the
 * level, because the message itself may begin with brackets.
 */
const HEADERS = [
  String.raw`\[${TIME}\s*([a-z]+)?\](?:\s*\[([^\]]+)\](?:\s*\[[^\]]*\])*)?:\s+`,
  String.raw`\[${TIME}\s+(${LEVEL})\]\s+`,
  String.raw`\[${TIME}\]()\s*\[([^\]]*/${LEVEL})\]\s+`,
  String.raw`^${TIME} \[(${LEVEL})\]\s+`, // before Minecraft 1.7
].map((form) => new RegExp(form, 'i'));
const FULL_TIME = /\d{2}:\d{2}:\d{2}/;
const BEGINS_WITH_TIME = new RegExp(String.raw`^(?:>\s*)*\[?${TIME}`, 'i');

/** Java's message for an uncaught exception. It does not belong to the line before it. */
const UNCAUGHT = /^Exception in thread "/;

/** Does not match parts of an address, such as 127.0.0.1:25565. */
const CLOCK_TIME = /(?<![\d.:])\d{1,2}:\d{2}(?::\d{2})?(?!\d)/;

const CONTROL_SEQUENCES = /\x1b\[[\d;?]*[a-z]/gi;
const plainText = (raw: string): string => (raw.includes('\x1b') ? raw.replace(CONTROL_SEQUENCES, '') : raw);

type LevelForms = readonly (readonly [form: RegExp, level: LogLevel])[];

/** In both lists, the first matching pattern wins. */
const HEADER_LEVELS: LevelForms = [
  [/ERROR|FATAL|SEVERE/i, 'error'],
  [/WARN/i, 'warn'],
  [/INFO|NOTICE/i, 'info'],
  [/DEBUG|TRACE/i, 'debug'],
];
const MESSAGE_LEVELS: LevelForms = [
  [/---- Minecraft Crash Report ----|crash report (?:has been )?saved to:/i, 'error'],
  [/#\s*A fatal error has been detected by the Java Runtime Environment/i, 'error'],
  // The branches of a tree, such as a list of mods, have no level.
  [/^[|\\+*\-\s]*[|+\\-]--\s/, 'other'],
  [/^\s*(?:at\s+[\w.$]+\([^)]+\)|\.{3}\s+\d+\s+more)/, 'error'],
  [/\b(?:Caused by:|Exception in thread)\s|(?:Exception|Error):\s/i, 'error'],
  [/(?<![\w-])(?:FATAL|SEVERE|ERROR)(?![\w-])/i, 'error'],
  [/(?<![\w-])(?:WARN|WARNING)(?![\w-])/i, 'warn'],
  [/(?<![\w-])(?:INFO|NOTICE)(?![\w-])/i, 'info'],
  [/(?<![\w-])(?:DEBUG|TRACE)(?![\w-])/i, 'debug'],
];

/** Some lines are as long as a file, but their level is near the beginning. */
const MAX_ANALYSED_LENGTH = 2000;

const levelIn = (text: string, forms: LevelForms): LogLevel | undefined =>
  forms.find(([form]) => form.test(text))?.[1];

function readHeader(text: string): RegExpExecArray | null {
  for (const form of HEADERS) {
    const header = form.exec(text);
    if (header) return header;
  }
  return null;
}

export function parseLogLine(raw: string, index: number): LogLine {
  const text = plainText(raw);
  const beginning = text.slice(0, MAX_ANALYSED_LENGTH);
  const header = FULL_TIME.test(beginning) ? readHeader(beginning) : null;
  const [before = '', level, thread] = header ?? [];
  return {
    index,
    raw,
    level: levelIn(thread || level || '', HEADER_LEVELS) ?? levelIn(beginning, MESSAGE_LEVELS) ?? 'other',
    timestamp: CLOCK_TIME.exec(beginning)?.[0],
    content: header ? text.slice(header.index + before.length) : text,
  };
}

const NO_STACK: readonly LogLine[] = [];

const isBlank = ({ raw }: LogLine): boolean => raw.trim() === '';

/**
 * Assigns the lines of a stack trace to the line that it explains: the last line before it with a time, or
 * with an uncaught exception.
 */
export function groupStackTraces(lines: readonly LogLine[]): readonly LogEntry[] {
  const entries: LogEntry[] = [];
  let block: LogLine[] = [];
  const endBlock = () => {
    const [line, ...others] = block;
    block = [];
    if (!line) return;
    if (!others.length) {
      entries.push({ line, stack: NO_STACK });
      return;
    }
    const frames = others.findLastIndex(({ raw }) => isJavaStackFrameLine(raw)) + 1;
    // An exception without a stack trace still belongs to the line before it.
    const length = frames || Number(isJavaExceptionLine(others[0]?.raw ?? ''));
    entries.push({ line, stack: others.slice(0, length) });
    for (const other of others.slice(length)) entries.push({ line: other, stack: NO_STACK });
  };
  for (const line of lines) {
    if (isBlank(line)) continue;
    const text = plainText(line.raw);
    if (BEGINS_WITH_TIME.test(text) || UNCAUGHT.test(text)) endBlock();
    block.push(line);
  }
  endBlock();
  return entries;
}
