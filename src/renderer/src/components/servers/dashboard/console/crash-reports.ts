/** A crash report that a log line mentions: one of the game, or Java's own "hs_err_pid….log". */
export interface CrashReportRef {
  readonly filePath: string;
  readonly fileName: string;
}

const MAY_NAME_ONE = /crash-|hs_err_|crash report/i;
const SAVED_TO = /crash report (?:has been )?saved to:\s*(\S.*)/i;
const PATH_START = /[a-z]:[/\\]|\.?\/|crash-reports[/\\]/i;
const FILE_END = /\.(?:txt|log)/gi;
const BARE_NAME = /\b(?:crash-\d{4}-\d{2}-\d{2}[^/\\]*?\.txt|hs_err_pid\d+\.log)\b/i;

const CONTROL_SEQUENCES = /\x1b\[[\d;]*m/g;

const fileNameOf = (path: string): string => path.split(/[/\\]/).findLast(Boolean) ?? '';

const withoutQuotes = (text: string): string =>
  text
    .trim()
    .replace(/^["'`([\]]+/, '')
    .replace(/["'`)\].]+$/, '')
    .trim();

/**
 * The first path in a text that leads to a ".txt" or ".log" file. It is matched as long as possible, because
 * folders may contain spaces.
 */
function findPath(text: string): string | undefined {
  for (const part of text.split(/["'<>\r\n]/)) {
    const lastEnd = [...part.matchAll(FILE_END)].at(-1);
    const head = lastEnd && part.slice(0, lastEnd.index + lastEnd[0].length);
    const start = head?.search(PATH_START) ?? -1;
    if (head && start >= 0) return withoutQuotes(head.slice(start));
  }
  return undefined;
}

export function extractCrashReportPath(rawLine: string): CrashReportRef | undefined {
  if (!MAY_NAME_ONE.test(rawLine)) return undefined;
  const line = rawLine.replace(CONTROL_SEQUENCES, '').trim();

  const savedTo = withoutQuotes(SAVED_TO.exec(line)?.[1] ?? '');
  if (/\.(?:txt|log)$/.test(savedTo)) return { filePath: savedTo, fileName: fileNameOf(savedTo) };

  const path = findPath(line) ?? '';
  if (/crash-|hs_err_/.test(fileNameOf(path))) return { filePath: path, fileName: fileNameOf(path) };

  const name = BARE_NAME.exec(line)?.[0];
  return name ? { filePath: name, fileName: name } : undefined;
}
