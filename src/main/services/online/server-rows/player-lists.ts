import { isBanInForce } from '#shared/rules/bans';

/** Player ids by name. */
export type Players = ReadonlyMap<string, string>;

/**
 * The players in the text of a list file. Undefined when the text is not a list, so that nothing is known
 * about the players.
 */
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
    if (typeof entry !== 'object' || entry === null || !isBanInForce(entry)) continue;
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

/** The changes that make a server's list at the backend equal to its file. */
export function listChanges(
  server_id: string,
  storedPlayers: Players,
  players: Players,
): { readonly added: readonly PlayerListRow[]; readonly removed: readonly string[] } {
  const added = [...players].filter(([name, id]) => storedPlayers.get(name) !== id);
  return {
    added: added.map(([minecraft_username, minecraft_id]) => ({
      server_id,
      minecraft_username,
      minecraft_id,
    })),
    removed: [...storedPlayers.keys()].filter((name) => !players.has(name)),
  };
}
