/**
 * The valid length of each world file while a Bedrock server pauses its saves, by path in the server folder. Data
 * after that belongs to the next save.
 */
export type SavedLengths = ReadonlyMap<string, number>;

/**
 * The valid length of a file: everything when its folder is not listed, undefined when the file is newer than the
 * save.
 */
export function savedLength(name: string, lengths: SavedLengths = new Map()): number | undefined {
  const length = lengths.get(name);
  if (length !== undefined) return length;
  const [database] = /^worlds\/[^/]+\/db\//.exec(name) ?? [];
  return database && lengths.has(`${database}CURRENT`) ? undefined : Number.POSITIVE_INFINITY;
}
