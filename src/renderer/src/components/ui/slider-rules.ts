/**
 * The left edge, in pixels, of a text below a scale: centred on its value, but without touching the texts at
 * both ends.
 */
export function placeBetween(centre: number, width: number, from: number, to: number, gap: number): number {
  return Math.max(from + gap, Math.min(centre - width / 2, to - gap - width));
}
