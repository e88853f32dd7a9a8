/** The ids of players by their names. */
export type Players = ReadonlyMap<string, string>;

/** The players in the text of a list file. Undefined when that is no list, which says nothing about its players. */
export function playersIn(text: string | undefined): Players | undefined {
  let entries: unknown;
  try {
    entries = JSON.parse((text ?? '').replace(/^\uFEFF/, ''));
  } catch {
    return undefined;
  }
  if (!Array.isArray(entries)) return undefined;
  const players = new Map<string, string>();
  for (const entry of entries) {
    if (typeof entry !== 'object' || entry === null) continue;
    const { name, uuid, xuid } = entry as Readonly<Record<string, unknown>>;
    const id = xuid || uuid || name;
    if (name && id && !players.has(String(name))) players.set(String(name), String(id));
  }
  return players;
}

export interface PlayerListRow {
  readonly server_id: string;
  readonly minecraft_username: string;
  readonly minecraft_id: string;
}

/** What makes the list of a server at the backend the same as its file. */
export function listChanges(
  server_id: string,
  known: Players,
  wanted: Players,
): { readonly entered: readonly PlayerListRow[]; readonly gone: readonly string[] } {
  const entered = [...wanted].filter(([name, id]) => known.get(name) !== id);
  return {
    entered: entered.map(([minecraft_username, minecraft_id]) => ({
      server_id,
      minecraft_username,
      minecraft_id,
    })),
    gone: [...known.keys()].filter((name) => !wanted.has(name)),
  };
}
