import { addLine } from './console';

declare const PACKAGED: boolean | undefined;

/** Development builds say more, and packaged ones do when asked to. */
export function isDebugLogEnabled(): boolean {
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

/** What the service says goes to its own output and, as part of the story, into the console of its server. */
function say(stream: 'stdout' | 'stderr', values: readonly unknown[]): void {
  const text = values.map(textOf).join(' ');
  if (stream === 'stdout') console.log(text);
  else console.error(text);
  addLine(text, stream);
}

export function logDebug(...values: readonly unknown[]): void {
  if (isDebugLogEnabled()) say('stdout', values);
}

export function logWarn(...values: readonly unknown[]): void {
  if (isDebugLogEnabled()) say('stderr', values);
}

export function logError(...values: readonly unknown[]): void {
  say('stderr', values);
}
