import { addLine } from './console';

declare const PACKAGED: boolean | undefined;

/** Enabled in development builds, and in packaged ones on request. */
function isDebugLogEnabled(): boolean {
  const isPackaged = typeof PACKAGED !== 'undefined' && PACKAGED;
  return !isPackaged || ['1', 'true', 'yes'].includes(process.env.QUORL_DEVLOG?.toLowerCase() ?? '');
}

function textOf(value: unknown): string {
  if (typeof value === 'string') return value;
  if (value instanceof Error) return value.stack ?? value.message; // JSON.stringify returns "{}" for errors
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

const formatValues = (values: readonly unknown[]) => values.map(textOf).join(' ');

/** For developers. Not shown in the server's console. */
export function logDebug(...values: readonly unknown[]): void {
  if (isDebugLogEnabled()) console.log(formatValues(values));
}

/** For developers too, but also shown in the server's console. */
export function logWarn(...values: readonly unknown[]): void {
  if (isDebugLogEnabled()) logError(...values);
}

/** Also shown in the server's console. */
export function logError(...values: readonly unknown[]): void {
  const text = formatValues(values);
  console.error(text);
  addLine(text, 'stderr');
}
