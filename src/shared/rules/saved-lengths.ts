/**
 * How much of each world file counts while a Bedrock server holds still, by its path in the server folder. What it
 * has written behind that belongs to the next save.
 */
export type SavedLengths = ReadonlyMap<string, number>;

/** How much of a file counts: all of it when nothing was said of its folder, undefined when it was made since. */
export function savedLength(name: string, lengths: SavedLengths = new Map()): number | undefined {
  const known = lengths.get(name);
  if (known !== undefined) return known;
  const [database] = /^worlds\/[^/]+\/db\//.exec(name) ?? [];
  return database && lengths.has(`${database}CURRENT`) ? undefined : Number.POSITIVE_INFINITY;
}
