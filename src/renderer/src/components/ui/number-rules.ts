export interface NumberBounds {
  readonly min?: number;
  readonly max?: number;
  readonly step?: number;
}

export const keepInBounds = (value: number, { min = -Infinity, max = Infinity }: NumberBounds): number =>
  Math.min(max, Math.max(min, value));

/** A whole number as one writes it; nothing for anything else, so that half a number changes no setting. */
export function readWholeNumber(text: string): number | undefined {
  const trimmed = text.trim();
  if (!/^[+-]?\d+$/.test(trimmed)) return undefined;
  const value = Number(trimmed);
  return Number.isSafeInteger(value) ? value : undefined;
}

/** The next value in a direction: steps count from the lower bound, where there is one. */
export function stepFrom(value: number, direction: 1 | -1, bounds: NumberBounds): number {
  const { step = 1, min = 0 } = bounds;
  const steps = (value - min) / step;
  const next = direction === 1 ? Math.floor(steps) + 1 : Math.ceil(steps) - 1;
  return keepInBounds(min + next * step, bounds);
}
