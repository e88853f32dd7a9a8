/** Method names can be `<init>` or `<clinit>`, and names of modules contain "-" and "@". */
const JAVA_STACK_FRAME = /^\s*at\s+[\w.$/@<>-]+\(/;
const JAVA_STACK_MORE = /^\s*\.\.\.\s+\d+\s+more/;
const JAVA_STACK_CAUSED = /^\s*Caused by:\s/;

export const isJavaStackFrameLine = (raw: string): boolean =>
  [JAVA_STACK_FRAME, JAVA_STACK_MORE, JAVA_STACK_CAUSED].some((form) => form.test(raw));

/** Matches the first line of an exception, such as "java.io.IOException: disk full". */
export const isJavaExceptionLine = (raw: string): boolean =>
  /^(?:[\w$]+\.)+[\w$]*(?:Exception|Error)(?::|\s*$)/.test(raw);

/** The title of a folded stack trace. */
export const stackTraceSummary = (stack: readonly string[]): string =>
  stack.find((line) => line.trim() !== '' && !isJavaStackFrameLine(line))?.trim() ?? 'Stack trace';

const LOG_FILE_DATE = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

/** The time at which a log file was written: "Mar 4, 09:05 PM". */
export const formatDate = (timestamp: number): string =>
  new Intl.DateTimeFormat(undefined, LOG_FILE_DATE).format(timestamp);
