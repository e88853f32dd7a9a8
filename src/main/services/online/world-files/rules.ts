import { escapeRegex } from '#shared/rules/escape-regex';
import type { StoredServer } from '#shared/types/server-record';
import { LEDGER } from './names';

/*
 * Which files of a server folder a group shares. What the application or the game makes anew on every computer, and what
 * belongs to one computer alone, stays out. Patterns are written as in a .gitignore file.
 */

const COMMON = [
  // Settings and player lists, which the members share as rows of the backend.
  'server.properties',
  'banned-ips.json',
  'banned-players.json',
  'ops.json',
  'whitelist.json',
  'usercache.json',
  'scheduled-tasks.json',
  'vezorivarive/scheduled-tasks.json',
  'allowlist.json',
  'permissions.json',
  // Locks, logs and what crashes leave.
  'session.lock',
  'logs/',
  'debug/',
  'crash-reports/',
  '*.log.gz',
  'hs_err_pid*.log',
  '*.lck',
  // What systems and loaders put anywhere.
  '.DS_Store',
  'Thumbs.db',
  '.fabric/',
  // Backups and work under way.
  'backups/',
  'backup-*-manual.zip',
  'backup-*-automatic.zip',
  'temp-*.zip',
  'staging-*/',
  'unzipped-*/',
  'vezorIvarive-downloads/',
  'vezorIvarive-uploads/',
  '*.cloud_restore_bak_*',
  '.quorl-cf-server-pack/',
  '.quorl-modpack-prep/',
  // What the application keeps about this computer, and what it installs by itself.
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
  // By which tunnel this computer lets Bedrock players in.
  'vezorivarive/geyser-tunnel.json',
  'plugins/Geyser-*/nethernet/',
  'config/Geyser-*/nethernet/',
  'vezorivarive-required-mods.json',
  'required-client-mods.json',
];

const OF_JAVA = [
  '*.log',
  'server.jar',
  'server.jar.update.*',
  'server.jar.backup',
  'versions/',
  'libraries/',
  'cache/',
  'plugins/.paper-remapped/',
  'installer_log.txt',
];

const OF_BEDROCK = [
  'bedrock_server',
  'bedrock_server.exe',
  'definitions/',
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
  'world_templates/',
  '__bedrock_temp_update_*',
  'bedrock-server-',
  '*.backup-*',
];

/** The newest data of a Bedrock world lies in a log: only those outside of worlds are mere protocols. */
const BEDROCK_LOGS = '(?!worlds/)(?:.*/)?[^/]*\\.log(?:/|$)';
/** A file that is being written, before it takes its name. */
const UNFINISHED = '(?:.*/)?[^/]*\\.\\d+-[0-9a-f]{8}\\.tmp$';

/** What a pattern names, without the signs for "anywhere" and "a folder". */
const nameIn = (pattern: string) => pattern.replace(/^\*\*\/|\/$/g, '');

/** A pattern as an expression for paths in which folders have a slash at their end. */
function expressionOf(pattern: string): string {
  const text = escapeRegex(nameIn(pattern)).replaceAll('\\*', '[^/]*');
  return `${text}${pattern.endsWith('/') ? '/' : '(?:/|$)'}`;
}

/** One expression for all patterns: every file of a world is held against it. */
function matcherOf(patterns: readonly string[], ...expressions: readonly string[]): RegExp {
  const isAnywhere = (pattern: string) => !nameIn(pattern).includes('/');
  const anywhere = patterns.filter(isAnywhere).map(expressionOf).join('|');
  const rooted = patterns.filter((pattern) => !isAnywhere(pattern)).map(expressionOf);
  return new RegExp(`^(?:${[`(?:.*/)?(?:${anywhere})`, ...rooted, ...expressions].join('|')})`, 'i');
}

const JAVA = matcherOf([...COMMON, ...OF_JAVA], UNFINISHED);
const BEDROCK = matcherOf([...COMMON, ...OF_BEDROCK], BEDROCK_LOGS, UNFINISHED);

/** Answers for a path whether it is shared; folders have a slash at their end. */
export type IsShared = (path: string) => boolean;

export interface SharedServer extends Pick<StoredServer, 'selectedPlugins'> {
  /** As the record says, or the row in the cloud when the record does not. */
  readonly serverType?: string;
}

/** What is shared of a server. The same on every computer, whatever its system. */
export function sharedFilesOf({ serverType = '', selectedPlugins = [] }: SharedServer): IsShared {
  const isIgnored = /^bedrock(_server)?$/i.test(serverType.trim()) ? BEDROCK : JAVA;
  // Every member's application installs these from their catalogue; nobody else has the user's own jars.
  const installed = new Set(
    selectedPlugins.flatMap(({ pluginSource, fileName }) =>
      pluginSource !== 'custom' && /\.jar$/i.test(String(fileName).trim())
        ? `plugins/${fileName.trim()}`
        : [],
    ),
  );
  return (path) => path === LEDGER || (!isIgnored.test(path) && !installed.has(path));
}
