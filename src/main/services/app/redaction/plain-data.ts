import { messageOf } from '#node/errors';

/**
 * Returns a copy that JSON can represent, so that a failure can always be stored and sent. An error becomes
 * its message, and a circular reference becomes "[Circular]".
 */
export function plainData(value: unknown): unknown {
  const ancestors: unknown[] = [];
  function replace(this: unknown, _key: string, inner: unknown): unknown {
    if (typeof inner === 'bigint') return String(inner);
    if (typeof inner !== 'object' || inner === null) return inner;
    if (inner instanceof Error) return inner.message;
    while (ancestors.length > 0 && ancestors.at(-1) !== this) ancestors.pop();
    if (ancestors.includes(inner)) return '[Circular]';
    ancestors.push(inner);
    return inner;
  }
  try {
    const text = JSON.stringify(value, replace);
    return text === undefined ? undefined : JSON.parse(text);
  } catch (error) {
    return `[Unreadable: ${messageOf(error)}]`;
  }
}
