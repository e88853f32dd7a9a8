/**
 * Where a text below a scale begins, in pixels: under the place it speaks of, as far as the texts at both ends let
 * it.
 */
export function placeBetween(centre: number, width: number, from: number, to: number, gap: number): number {
  return Math.max(from + gap, Math.min(centre - width / 2, to - gap - width));
}
