export interface NumberBounds {
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

/** The largest integer that the games and their files support. */
export const MAX_INT32 = 2 ** 31 - 1;

export const clamp = (value: number, { min = -Infinity, max = Infinity }: NumberBounds): number =>
  Math.min(max, Math.max(min, value));

/** Reads a whole number; undefined for any other text, so that incomplete input changes no setting. */
export function readWholeNumber(text: string): number | undefined {
  const trimmed = text.trim();
  if (!/^[+-]?\d+$/.test(trimmed)) return undefined;
  const value = Number(trimmed);
  return Number.isSafeInteger(value) ? value : undefined;
}

/**
 * The value that a typed text sets, and the text that the field shows. While the user types 4096, the first 4
 * may be below the minimum, which is fine; a number that no game supports only grows with more digits, so it is
 * replaced at once.
 */
export function parseTypedNumber(
  text: string,
  bounds: NumberBounds,
): { readonly shown: string; readonly value?: number } {
  const written = readWholeNumber(text);
  if (written === undefined) return { shown: text };
  const value = clamp(written, bounds);
  if (written > MAX_INT32) return { shown: String(value), value };
  return value === written ? { shown: text, value } : { shown: text };
}

/** The next value up or down. Steps are counted from the minimum, if there is one. */
export function stepFrom(value: number, direction: 1 | -1, bounds: NumberBounds): number {
  const { step = 1, min = 0 } = bounds;
  const steps = (value - min) / step;
  const next = direction === 1 ? Math.floor(steps) + 1 : Math.ceil(steps) - 1;
  return clamp(min + next * step, bounds);
}
