import { offlineUuid } from '#node/offline-player';

/** Players who can sign in have readable ids. */
const WELL_KNOWN: ReadonlyMap<string, string> = new Map([
  ['mara', '0123456789abcdef0123456789abcdef'],
  ['ilja', 'fedcba9876543210fedcba9876543210'],
]);

/** The account id of a player, the same in all stand-ins: a UUID of version 4 without dashes. */
export const playerId = (name: string): string =>
  WELL_KNOWN.get(name.toLowerCase()) ??
  offlineUuid(name.toLowerCase())
    .replace(/(?<=^.{14})3/, '4')
    .replaceAll('-', '');
