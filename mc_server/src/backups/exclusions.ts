import { entryPath } from '#node/archive';
import { escapeRegex } from '#shared/rules/escape-regex';

/** Of no use to anybody once the program that made them has ended. */
const PASSING = ['session.lock', '*.lck', '.DS_Store', 'Thumbs.db'];

/** What no backup holds. Patterns as in `.gitignore`. */
const backupExclusions: readonly string[] = [
  // the application's own
  'vezorivarive/',
  '.mc_server*',
  '.vezorivarive-work.json',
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
  // backups
  'backups/',
  'backups/*.zip', // counts where the world has this name
  'backup-*-manual.zip',
  'backup-*-automatic.zip',
  'temp-*.zip',
  ...PASSING,
];

/**
 * Answers whether one of the patterns names a path, given with forward slashes and one at the end of folders. What lies
 * in a folder that is named needs no question.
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
const isPassing = makeIgnoreMatcher(PASSING);

/** The `.log` files there are no logs: they hold what a Bedrock world was told last. */
const BEDROCK_WORLD_DATA = /^worlds\/[^/]+\/db\//;

/** Where a world of this name may lie, by edition. */
export const worldFolders = (world: string): readonly string[] => [`${world}/`, `worlds/${world}/`];

/** Whether a folder is the one of the world, or lies around it. Some systems take large letters for small ones. */
const leadsTo = (world: string, path: string): boolean =>
  path.endsWith('/') &&
  worldFolders(world).some((folder) => folder.toLowerCase().startsWith(path.toLowerCase()));

/**
 * Whether a path of the server folder stays out of backups. Folders have a slash at the end. A world may be called "debug"
 * or "logs", and never stays out.
 */
export const isLeftOut = (path: string, world: string): boolean =>
  isExcluded(path) && !BEDROCK_WORLD_DATA.test(path) && !leadsTo(world, path);

/** Archives write folders with either slash, and name everything in text. */
export function canBeArchived(path: string): boolean {
  const name = path.replace(/\/$/, '');
  try {
    return entryPath(name) === name && !/[\ufffd\p{Surrogate}]/u.test(name);
  } catch {
    return false;
  }
}

/** Whether a restore leaves it as it is, because no backup can bring it back: a plugin's permissions, its logs. */
export function isKept(path: string, world: string): boolean {
  const isAtTop = !path.slice(0, -1).includes('/');
  return isLeftOut(path, world) && (isAtTop || !isPassing(path));
}
