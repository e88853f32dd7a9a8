/** When the ban of a row in `banned-players.json` ends; NaN for a lasting one. */
const endOf = (row: object): number => Date.parse(String('expires' in row ? row.expires : ''));

/**
 * Whether a row of `banned-players.json` still applies. Bans may have an end, and the game leaves them in the file
 * after it.
 */
export const isBanInForce = (row: object, now = Date.now()): boolean => !(endOf(row) <= now);

/** When the next of these bans ends; Infinity if all are lasting or have ended. */
export const nextBanEnd = (rows: readonly object[], now = Date.now()): number =>
  Math.min(...rows.map(endOf).filter((end) => end > now));
