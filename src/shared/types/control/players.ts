import type { Done, Route } from './route';

/** A row as the game keeps it. Whatever else stands in it stays. */
export interface PlayerRow {
  readonly uuid?: string;
  /** Of a player on Bedrock. */
  readonly xuid?: string;
  readonly name?: string;
}

export interface PlayerRoutes {
  'GET /players/whitelist': Route<{ readonly players: readonly PlayerRow[] }>;
  'GET /players/ops': Route<{ readonly players: readonly PlayerRow[] }>;
  'GET /players/banned': Route<{ readonly players: readonly PlayerRow[] }>;
  /**
   * A command such as "op Steve", which also takes effect while no game runs. `reason` is that of a ban. `playerId` is who
   * the player claims to be, where nobody else must get on a list under that name.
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
