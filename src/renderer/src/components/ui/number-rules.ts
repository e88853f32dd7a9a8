export interface NumberBounds {
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

/** The highest whole number that the games and their files know. */
export const HIGHEST_WHOLE_NUMBER = 2 ** 31 - 1;

export const keepInBounds = (value: number, { min = -Infinity, max = Infinity }: NumberBounds): number =>
  Math.min(max, Math.max(min, value));

/** A whole number as one writes it; nothing for anything else, so that half a number changes no setting. */
export function readWholeNumber(text: string): number | undefined {
  const trimmed = text.trim();
  if (!/^[+-]?\d+$/.test(trimmed)) return undefined;
  const value = Number(trimmed);
  return Number.isSafeInteger(value) ? value : undefined;
}

/**
 * What a text that is being typed changes, and what the field shows of it. On the way to 4096 stands a 4, which may be
 * too low for now; but no further digit makes a number right that is too high for the games.
 */
export function takeTyped(
  text: string,
  bounds: NumberBounds,
): { readonly shown: string; readonly value?: number } {
  const written = readWholeNumber(text);
  if (written === undefined) return { shown: text };
  const value = keepInBounds(written, bounds);
  if (written > HIGHEST_WHOLE_NUMBER) return { shown: String(value), value };
  return value === written ? { shown: text, value } : { shown: text };
}

/** The next value in a direction: steps count from the lower bound, where there is one. */
export function stepFrom(value: number, direction: 1 | -1, bounds: NumberBounds): number {
  const { step = 1, min = 0 } = bounds;
  const steps = (value - min) / step;
  const next = direction === 1 ? Math.floor(steps) + 1 : Math.ceil(steps) - 1;
  return keepInBounds(min + next * step, bounds);
}
