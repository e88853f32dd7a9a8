import { messageOf } from '#node/errors';

/**
 * Returns a copy that JSON can represent, so that a failure can always be stored and sent. An error becomes
 * its message, and a circular reference becomes "[Circular]".
 */
export function plainData(value: unknown): unknown {
  const around: unknown[] = [];
  function replace(this: unknown, _key: string, inner: unknown): unknown {
    if (typeof inner === 'bigint') return String(inner);
    if (typeof inner !== 'object' || inner === null) return inner;
    if (inner instanceof Error) return inner.message;
    while (around.length > 0 && around.at(-1) !== this) around.pop();
    if (around.includes(inner)) return '[Circular]';
    around.push(inner);
    return inner;
  }
  try {
    const text = JSON.stringify(value, replace);
    return text === undefined ? undefined : JSON.parse(text);
  } catch (error) {
    return `[Unreadable: ${messageOf(error)}]`;
  }
}
