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

const NEVER_IN_BACKUPS =
  /^(?:(?:.*\/)?(?:\.mc_server|\.vezorivarive-work\.json|vezorivarive-restore-swap-\d+\.json)|vezorivarive\/[^/]+\.jsonl?$|backups\/(?:temp-)?backup-[^/]+\.zip$)/iu;

/**
 * Whether a file in a backup is forged. The application's own backups contain its records of installed files, but no
 * journals, notes, current tasks or other backups.
 */
export const isForgedInBackup = (path: string): boolean => NEVER_IN_BACKUPS.test(path);
