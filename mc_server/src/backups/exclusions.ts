import { entryPath } from '#node/archive';
import { RESTORED_CONTENT } from '#node/backup-files';
import { escapeRegex } from '#shared/rules/escape-regex';

/** Files that are useless once the program that made them has ended. */
const TEMPORARY = ['session.lock', '*.lck', '.DS_Store', 'Thumbs.db'];

/** The copy from which an expired resource pack is uploaded again. It belongs to the pack in the server's record. */
export const RESOURCE_PACK_COPY = '.vezorivarive/resource-pack.zip';

/** Excluded from every backup. Patterns as in `.gitignore`. */
const backupExclusions: readonly string[] = [
  // the application's own files
  'vezorivarive/',
  '.mc_server*',
  '.vezorivarive-work.json',
  RESOURCE_PACK_COPY,
  // settings and player lists
  'server.properties',
  'server-icon.png',
  'banned-ips.json',
  'banned-players.json',
  'ops.json',
  'whitelist.json',
  'usercache.json',
  'allowlist.json',
  'permissions.json',
  // logs
  'logs/',
  'debug/',
  'crash-reports/',
  '*.log',
  '*.log.gz',
  'hs_err_pid*.log',
  // of a drive whose root is a folder of the server; only the system may read them
  'lost+found/',
  'System Volume Information/',
  '$RECYCLE.BIN/',
  // backups
  'backups/',
  'backups/*.zip', // matters for a world called "backups"
  'backup-*-manual.zip',
  'backup-*-automatic.zip',
  'temp-*.zip',
  ...TEMPORARY,
];

/**
 * Returns a test for paths with forward slashes; folders end with a slash. The contents of a matching folder are not
 * tested.
 */
function makeIgnoreMatcher(patterns: readonly string[]): (path: string) => boolean {
  const sources = patterns.map((pattern) => {
    const source = escapeRegex(pattern).replaceAll('\\*', '[^/]*');
    return pattern.endsWith('/') ? source : `${source}/?`;
  });
  const named = new RegExp(`(?:^|/)(?:${sources.join('|')})$`);
  return (path) => named.test(path);
}

const isExcluded = makeIgnoreMatcher(backupExclusions);
const isTemporary = makeIgnoreMatcher(TEMPORARY);

/** The `.log` files in there are no logs: they hold the latest changes of a Bedrock world. */
const BEDROCK_WORLD_DATA = /^worlds\/[^/]+\/db\//;

/** The possible folders of a world with this name, by edition. */
export const worldFolders = (world: string): readonly string[] => [`${world}/`, `worlds/${world}/`];

/** A world folder with those of its other dimensions, which some servers keep beside it. */
export const dimensionFolders = (folder: string): readonly string[] =>
  ['', '_nether', '_the_end'].map((dimension) => `${folder.replace(/\/$/, '')}${dimension}/`);

/** Whether a folder is the world's folder or contains it. Some file systems ignore upper and lower case. */
const isOrContainsWorld = (world: string, path: string): boolean =>
  path.endsWith('/') &&
  worldFolders(world).some((folder) => folder.toLowerCase().startsWith(path.toLowerCase()));

/**
 * Whether a path of the server folder is excluded from backups. Folders end with a slash. The world itself is always
 * included, even when its name is "debug" or "logs".
 */
export const isExcludedFromBackups = (path: string, world: string): boolean =>
  isExcluded(path) && !BEDROCK_WORLD_DATA.test(path) && !isOrContainsWorld(world, path);

/** ZIP readers treat a backslash as a separator, and entry names must be valid Unicode. */
export function canBeArchived(path: string): boolean {
  const name = path.replace(/\/$/, '');
  try {
    return entryPath(name) === name && !/[\ufffd\p{Surrogate}]/u.test(name);
  } catch {
    return false;
  }
}

/** Whether a restore leaves a path untouched because no backup contains it, such as a plugin's permissions or logs. */
export function isKeptByRestore(path: string, world: string): boolean {
  if (path === RESTORED_CONTENT) return false; // each restore writes a new one
  const isAtTop = !path.slice(0, -1).includes('/');
  return isExcludedFromBackups(path, world) && (isAtTop || !isTemporary(path));
}
