import { escapeRegex } from '#shared/rules/escape-regex';
import type { StoredServer } from '#shared/types/server-record';
import { LEDGER } from './names';

/*
 * Which files of a server folder the members share. Files that the application or the game creates on every computer, and
 * files of one computer alone, are excluded. Patterns have the syntax of a .gitignore file: those with a leading slash apply
 * only to the server folder itself, because worlds, packs, scripts and plugins use the same names for their own files.
 */

const COMMON = [
  // Settings and player lists, which the members share through the backend.
  'server.properties',
  '/banned-ips.json',
  '/banned-players.json',
  '/ops.json',
  '/whitelist.json',
  '/usercache.json',
  '/scheduled-tasks.json',
  'vezorivarive/scheduled-tasks.json',
  '/allowlist.json',
  '/permissions.json',
  // Locks, logs and crash reports.
  'session.lock',
  '/logs/',
  '/*/logs/', // mods also write logs into the folder of a world
  '/debug/',
  '/crash-reports/',
  '*.log.gz',
  'hs_err_pid*.log',
  '*.lck',
  // Files that operating systems and mod loaders create in any folder.
  '.DS_Store',
  '._*', // attributes of a file of macOS, on drives that cannot store them
  'Thumbs.db',
  '.fabric/',
  // Backups and unfinished work.
  '/backups/',
  'backup-*-manual.zip',
  'backup-*-automatic.zip',
  'temp-*.zip',
  '/staging-*/',
  '/unzipped-*/',
  'vezorIvarive-downloads/',
  'vezorIvarive-uploads/',
  '*.cloud_restore_bak_*',
  '.quorl-cf-server-pack/',
  '.quorl-modpack-prep/',
  'vezorivarive-restore-swap-*',
  // The application's data about this computer, and files that it installs itself.
  '.vezorivarive/',
  '.vezorivarive-*',
  '.mc_server*',
  'fabric-server-launch.jar',
  'fabric-server-launcher.properties',
  '**/vezorivarive-content-mod.jar',
  '**/vezorivarive-content-mod.tmp.jar',
  '**/vezorivariveitems-bedrock.zip',
  '**/vezorivariveitems-geyser-mappings.json',
  '**/vezorivariveitems-geyser-block-mappings.json',
  '**/.quorl-geyser-assets.json',
  // This computer's tunnel for Bedrock players.
  'vezorivarive/geyser-tunnel.json',
  'plugins/Geyser-*/nethernet/',
  'config/Geyser-*/nethernet/',
  // Lists of installed mods, from the folders of the players' games.
  'vezorivarive-required-mods.json',
  'required-client-mods.json',
];

const OF_JAVA = [
  '*.log',
  'server.jar',
  'server.jar.update.*',
  'server.jar.backup',
  '/versions/',
  '/libraries/',
  '/cache/',
  'plugins/.paper-remapped/',
  'installer_log.txt',
];

const OF_BEDROCK = [
  'bedrock_server',
  'bedrock_server.exe',
  '/definitions/',
  'behavior_packs/vanilla*',
  'behavior_packs/chemistry*',
  'behavior_packs/editor',
  'behavior_packs/experimental_creator_cameras',
  'behavior_packs/experimental_villager_trade',
  'behavior_packs/server_editor_library',
  'behavior_packs/server_library',
  'behavior_packs/server_ui_library',
  'resource_packs/chemistry',
  'resource_packs/editor',
  'resource_packs/vanilla',
  '/world_templates/',
  '__bedrock_temp_update_*',
  'bedrock-server-', // matches no archive such as "bedrock-server-1.21.zip", and all versions must share the same files
  '*.backup-*',
];

/** Log files inside a Bedrock world are part of its database. */
const BEDROCK_LOGS = '(?!worlds/)(?:.*/)?[^/]*\\.log(?:/|$)';
/** Temporary files of unfinished writes. */
const UNFINISHED = '(?:.*/)?[^/]*\\.\\d+-[0-9a-f]{8}\\.tmp$';

/** A pattern without its leading `**` and outer slashes. */
const nameIn = (pattern: string) => pattern.replace(/^(?:\*\*)?\/|\/$/g, '');

/** For paths in which folders end with a slash. */
function expressionOf(pattern: string): string {
  const text = escapeRegex(nameIn(pattern)).replaceAll('\\*', '[^/]*');
  return `${text}${pattern.endsWith('/') ? '/' : '(?:/|$)'}`;
}

/** One combined expression is fast enough to test every file of a world. */
function matcherOf(patterns: readonly string[], ...expressions: readonly string[]): RegExp {
  const isAnywhere = (pattern: string) => !pattern.startsWith('/') && !nameIn(pattern).includes('/');
  const anywhere = patterns.filter(isAnywhere).map(expressionOf).join('|');
  const rooted = patterns.filter((pattern) => !isAnywhere(pattern)).map(expressionOf);
  return new RegExp(`^(?:${[`(?:.*/)?(?:${anywhere})`, ...rooted, ...expressions].join('|')})`, 'i');
}

const JAVA = matcherOf([...COMMON, ...OF_JAVA], UNFINISHED);
const BEDROCK = matcherOf([...COMMON, ...OF_BEDROCK], BEDROCK_LOGS, UNFINISHED);

/** Folders must be passed with a slash at the end. */
export type IsSharedFile = (path: string) => boolean;

export interface ServerPrograms extends Pick<StoredServer, 'selectedPlugins'> {
  /** From the local record, or else from the row in the cloud. */
  readonly serverType?: string;
}

/** The result is the same on every computer, whatever its system. */
export function sharedFilesOf({ serverType = '', selectedPlugins = [] }: ServerPrograms): IsSharedFile {
  const isIgnored = /^bedrock(_server)?$/i.test(serverType.trim()) ? BEDROCK : JAVA;
  // Every member's application installs catalogue plugins itself. The user's own jars must be uploaded.
  const installed = new Set(
    selectedPlugins.flatMap(({ pluginSource, fileName }) =>
      pluginSource !== 'custom' && /\.jar$/i.test(String(fileName).trim())
        ? `plugins/${fileName.trim()}`
        : [],
    ),
  );
  return (path) => path === LEDGER || (!isIgnored.test(path) && !installed.has(path));
}
