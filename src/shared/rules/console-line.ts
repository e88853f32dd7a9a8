/*
 * What a line of a server's console says, without what its loggers put before it. Servers of all ages and loaders
 * have their own way of telling time, thread, level and logger.
 */

const LEVEL = '(?:INFO|WARN|WARNING|ERROR|SEVERE|DEBUG|TRACE)';
const TIME = String.raw`\d{2}:\d{2}:\d{2}`;
/** Forge writes the month in the language of the computer, as in "07avr.2024" and "074月2024". */
export const LOG_DATE = String.raw`(?:\d{2}[^\]:]{0,12}\d{4}\s+|\d{4}-\d{2}-\d{2}[ T])`;

const HEADERS = [
  // [12:34:56] or [12:34:56 INFO], also with a date before the time
  String.raw`\[${LOG_DATE}?${TIME}[^\]]*\]`,
  // [Server thread/INFO], or [INFO] alone
  String.raw`\[(?:[^\]]*/)?${LEVEL}\]`,
  // [net.minecraft.server.dedicated.DedicatedServer/]
  String.raw`\[[\w.$ -]+/\]`,
  // 2013-07-01 12:34:56 [INFO], as before Minecraft 1.7
  String.raw`(?:\d{4}-\d{2}-\d{2} )?${TIME}(?= \[${LEVEL}\])`,
].join('|');

const HEADER = new RegExp(String.raw`^(?:${HEADERS})\s*(:?)\s*`, 'i');
/** The logger, where no colon came before it: [minecraft/DedicatedServer]: or (Minecraft) */
const LOGGER = /^(?:\[[\w.$/ -]+\](:)|\([\w.$/ -]+\)(?=\s))\s*/;

const CONTROL_SEQUENCES = /\x1b\[[\d;?]*[a-z]/gi;

/** The lines of a console message, without the empty ones. */
export const physicalLines = (message: string): string[] =>
  message.split(/\r?\n/).filter((line) => line.trim() !== '');

/** The text of a line; of a message with several lines, that of the last one. */
export function normalizeLogLine(message: string): string {
  const last = physicalLines(message.replace(CONTROL_SEQUENCES, '')).at(-1)?.trim() ?? '';
  let text = last.replace(/^>[>\s]*/, ''); // the prompt of some consoles
  let mayNameLogger = false;
  for (;;) {
    const header: RegExpExecArray | null = HEADER.exec(text) ?? (mayNameLogger ? LOGGER.exec(text) : null);
    if (!header) return text.replace(/^[:\s]+/, '');
    mayNameLogger = !header[1];
    text = text.slice(header[0].length);
  }
}
