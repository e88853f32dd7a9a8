import type { Done, Route } from './route';

/** A row in the game's format. Its other fields are kept. */
export interface PlayerRow {
  readonly uuid?: string;
  /** The id of a Bedrock player. */
  readonly xuid?: string;
  readonly name?: string;
  /** The permission level of a Bedrock player. */
  readonly permission?: string;
  /** In `usercache.json`: when the game asks for the id again. */
  readonly expiresOn?: string;
}

export interface PlayerRoutes {
  'GET /players/whitelist': Route<{ readonly players: readonly PlayerRow[] }>;
  'GET /players/ops': Route<{ readonly players: readonly PlayerRow[] }>;
  'GET /players/banned': Route<{ readonly players: readonly PlayerRow[] }>;
  /**
   * A command such as "op Steve", which also works while no game runs. `reason` is the reason for a ban. `playerId`
   * is the player's claimed id: when the name belongs to another player, the request is refused.
   */
  'POST /players/modify': Route<
    Done,
    {
      readonly command: string;
      readonly isBedrock?: boolean;
      readonly reason?: string;
      readonly playerId?: string;
    }
  >;
  'DELETE /players/:playerName': Route<Done, { readonly playerId: string; readonly isBedrock?: boolean }>;
}
