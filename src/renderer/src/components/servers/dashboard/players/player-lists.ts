import type { PlayerEntry } from '#shared/types/contract/servers/live';

/** The server's lists that players can be added to. */
export const PLAYER_LISTS = {
  whitelist: {
    tab: 'players.tabWhitelist',
    change: 'whitelist',
    addLabel: 'players.actions.addToWhitelist',
    target: 'players.targetWhitelist',
    has: ({ isWhitelisted }: PlayerEntry) => isWhitelisted,
  },
  operators: {
    tab: 'players.tabOperators',
    change: 'op',
    addLabel: 'players.actions.addAsOperator',
    target: 'players.targetOperators',
    has: ({ isOp }: PlayerEntry) => isOp,
  },
  banned: {
    tab: 'players.tabBanned',
    change: 'ban',
    addLabel: 'players.actions.addToBanList',
    target: 'players.targetBanList',
    has: ({ isBanned }: PlayerEntry) => isBanned,
  },
} as const;

export type PlayerListId = keyof typeof PLAYER_LISTS;

/** The players who can be added to a list and whose names contain the search. */
export function findCandidates(
  players: readonly PlayerEntry[],
  list: PlayerListId,
  query: string,
  isBedrock: boolean,
): readonly PlayerEntry[] {
  const search = query.trim().toLowerCase();
  return players.filter(
    (player) =>
      !PLAYER_LISTS[list].has(player) &&
      // The server refuses Bedrock players who have never joined. They have their name as their id.
      !(isBedrock && player.id === player.name) &&
      player.name.toLowerCase().includes(search),
  );
}

/** The players on a list, or all, whose name or id contains the search. */
export function findPlayers(
  players: readonly PlayerEntry[],
  list: PlayerListId | 'all',
  query: string,
): readonly PlayerEntry[] {
  const search = query.trim().toLowerCase();
  if (list === 'all' && !search) return players;
  return players.filter(
    (player) =>
      (list === 'all' || PLAYER_LISTS[list].has(player)) &&
      (player.name.toLowerCase().includes(search) || player.id.toLowerCase().includes(search)),
  );
}
