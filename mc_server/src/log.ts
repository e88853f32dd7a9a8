import { addLine } from './console';

declare const PACKAGED: boolean | undefined;

/** Development builds say more, and packaged ones do when asked to. */
function isDebugLogEnabled(): boolean {
  const isPackaged = typeof PACKAGED !== 'undefined' && PACKAGED;
  return !isPackaged || ['1', 'true', 'yes'].includes(process.env.QUORL_DEVLOG?.toLowerCase() ?? '');
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return value.stack ?? value.message; // its JSON is "{}"
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

const wordsOf = (values: readonly unknown[]) => values.map(textOf).join(' ');

/** For those who work on the service. Players do not read it in the console of their server. */
export function logDebug(...values: readonly unknown[]): void {
  if (isDebugLogEnabled()) console.log(wordsOf(values));
}

export function logWarn(...values: readonly unknown[]): void {
  if (isDebugLogEnabled()) logError(...values);
}

/** What goes wrong is part of the story, and stands in the console of the server too. */
export function logError(...values: readonly unknown[]): void {
  const text = wordsOf(values);
  console.error(text);
  addLine(text, 'stderr');
}
