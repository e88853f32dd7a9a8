/** `<init>` and `<clinit>` are names, too, and modules bring "-" and "@" with them. */
const JAVA_STACK_FRAME = /^\s*at\s+[\w.$/@<>-]+\(/;
const JAVA_STACK_MORE = /^\s*\.\.\.\s+\d+\s+more/;
const JAVA_STACK_CAUSED = /^\s*Caused by:\s/;

export const isJavaStackFrameLine = (raw: string): boolean =>
  [JAVA_STACK_FRAME, JAVA_STACK_MORE, JAVA_STACK_CAUSED].some((form) => form.test(raw));

/** The first line of an exception, such as "java.io.IOException: disk full". */
export const isJavaExceptionLine = (raw: string): boolean =>
  /^(?:[\w$]+\.)+[\w$]*(?:Exception|Error)(?::|\s*$)/.test(raw);

/** What a folded stack trace is about. */
export const stackTraceSummary = (stack: readonly string[]): string =>
  stack.find((line) => line.trim() !== '' && !isJavaStackFrameLine(line))?.trim() ?? 'Stack trace';

const LOG_FILE_DATE = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

/** When a log file was written: "Mar 4, 09:05 PM". */
export const formatDate = (timestamp: number): string =>
  new Intl.DateTimeFormat(undefined, LOG_FILE_DATE).format(timestamp);
