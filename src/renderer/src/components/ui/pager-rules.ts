/** The page numbers to show. Their count is constant, so that the arrows stay in place. */
export function pagesAround(page: number, count: number, shown = 5): readonly number[] {
  const length = Math.min(shown, count);
  const first = Math.max(1, Math.min(page - Math.floor(length / 2), count - length + 1));
  return Array.from({ length }, (_, index) => first + index);
}
