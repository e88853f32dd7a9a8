/*
 * What this application writes into the folders of servers and games and obeys later: journals of interrupted work,
 * records of installed files, notes and tasks. Archives of other people must not contain them, so a new name has to
 * begin like one of these.
 */

const ANYWHERE = String.raw`\.(?:vezorivarive|mc_server|quorl-|orvane-|unpacking)|vezorivarive-restore-swap-|old-server-\d`;
const AT_TOP = String.raw`(?:vezorivarive|scheduled-tasks\.json)(?:[-/]|$)|backups/(?:temp-)?backup-[^/]+\.zip$`;

const OWN_FILE = new RegExp(`^(?:(?:.*/)?(?:${ANYWHERE})|${AT_TOP})`, 'iu');

/** For paths relative to the folder of a server or game, with forward slashes. */
export const isOwnFile = (path: string): boolean => OWN_FILE.test(path);
