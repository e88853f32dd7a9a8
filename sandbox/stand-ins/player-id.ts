import { createHash } from 'node:crypto';

/** Players who can sign in have readable ids. */
const WELL_KNOWN: ReadonlyMap<string, string> = new Map([
  ['mara', '0123456789abcdef0123456789abcdef'],
  ['ilja', 'fedcba9876543210fedcba9876543210'],
]);

/** The id of a player, the same in all stand-ins. */
export const playerId = (name: string): string =>
  WELL_KNOWN.get(name.toLowerCase()) ?? createHash('md5').update(name.toLowerCase()).digest('hex');
