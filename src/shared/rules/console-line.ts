/*
 * Removes the logger's prefix from a console line. Servers of different ages and loaders have their own formats for
 * time, thread, level and logger.
 */

const LEVEL = '(?:INFO|WARN|WARNING|ERROR|SEVERE|DEBUG|TRACE)';
const TIME = String.raw`\d{2}:\d{2}:\d{2}`;
/** Forge writes the month in the computer's language, as in "07avr.2024" and "074月2024". */
export const LOG_DATE = String.raw`(?:\d{2}[^\]:]{0,12}\d{4}\s+|\d{4}-\d{2}-\d{2}[ T])`;

/** The parts of a prefix in their order. A colon, which is captured, ends the prefix. */
const HEADERS = [
  // 2013-07-01 12:34:56 [INFO], as before Minecraft 1.7
  String.raw`(?:\d{4}-\d{2}-\d{2} )?${TIME}(?= \[${LEVEL}\])`,
  // [12:34:56] or [12:34:56 INFO], optionally with a date before the time
  String.raw`\[${LOG_DATE}?${TIME}[^\]]*\]\s*(:?)`,
  // [Server thread/INFO] or only [INFO]
  String.raw`\[(?:[^\]]*/)?${LEVEL}\]\s*(:?)`,
  // [net.minecraft.server.dedicated.DedicatedServer/]
  String.raw`\[[\w.$ -]+/\]\s*(:?)`,
].map((form) => new RegExp(String.raw`^${form}\s*`, 'i'));
/** The logger, if no colon came before it: [minecraft/DedicatedServer]: or (Minecraft) */
const LOGGER = /^(?:\[[\w.$/ -]+\]:|\([\w.$/ -]+\)(?=\s))\s*/;

const CONTROL_SEQUENCES = /\x1b\[[\d;?]*[a-z]/gi;

/** The lines of a console message without empty ones. */
export const physicalLines = (message: string): string[] =>
  message.split(/\r?\n/).filter((line) => line.trim() !== '');

/** The text of a line without its prefix; for a message with several lines, that of the last one. */
export function normalizeLogLine(message: string): string {
  const last = physicalLines(message.replace(CONTROL_SEQUENCES, '')).at(-1)?.trim() ?? '';
  const line = last.replace(/^>[>\s]*/, ''); // the prompt of some consoles
  let text = line;
  for (const form of HEADERS) {
    const header = form.exec(text);
    if (!header) continue;
    text = text.slice(header[0].length);
    if (header[1]) return text.replace(/^[:\s]+/, ''); // a player may have chosen the rest
  }
  return (text === line ? text : text.replace(LOGGER, '')).replace(/^[:\s]+/, '');
}
