/**
 * Options whose label contains every word of the search: exact matches first, then labels that start with it.
 */
export function findOptions<Option extends { readonly label: string }>(
  options: readonly Option[],
  search: string,
): readonly Option[] {
  const query = search.trim().toLowerCase();
  if (!query) return options;
  const words = query.split(/\s+/);
  const matches = options
    .map((option) => ({ option, label: option.label.toLowerCase() }))
    .filter(({ label }) => words.every((word) => label.includes(word)));
  const rank = (label: string) => (label === query ? 0 : label.startsWith(query) ? 1 : 2);
  return matches.sort((one, other) => rank(one.label) - rank(other.label)).map(({ option }) => option);
}

/** The index that a key moves to in a list; undefined for keys that belong to the search field. */
export function indexAfterKey(
  { key, ctrlKey }: { readonly key: string; readonly ctrlKey: boolean },
  position: number,
  count: number,
  page: number,
): number | undefined {
  const to = (next: number) => Math.min(count - 1, Math.max(0, next));
  switch (key) {
    case 'ArrowDown':
      return to(position + 1);
    case 'ArrowUp':
      return to(position - 1);
    case 'PageDown':
      return to(position + page);
    case 'PageUp':
      return to(position - page);
    case 'Home':
      return ctrlKey ? 0 : undefined;
    case 'End':
      return ctrlKey ? to(count - 1) : undefined;
    default:
      return undefined;
  }
}
