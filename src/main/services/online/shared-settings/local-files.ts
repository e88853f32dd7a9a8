import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { readTextWithTimeout } from '#node/folders/folder-timeout';
import { readGameText } from '#node/game-text';
import { replaceFileWith } from '#node/safe-file';
import { nameInCommand } from '#shared/rules/player-commands';
import { isValidPlayerName } from '#shared/rules/player-lines';
import { editionOf } from '#shared/rules/server-kinds';
import {
  parseServerPropertiesRobust,
  serializeServerPropertiesRobust,
} from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import {
  getCachedServerStatus,
  getSnapshotRawText,
  sendCommand,
  sendPlayerCommand,
} from '../../servers/live';
import { changeServerProperties } from '../../servers/properties';
import { changeScheduledTasks } from '../../servers/tasks';
import { applyScheduledTasks } from './scheduled-tasks';
import {
  type ConfigKey,
  fileOf,
  readRows,
  rowsByName,
  SERVER_CONFIG_FILES,
  takeProperties,
} from './settings-files';

/** A server on this computer that is linked to a shared server of the signed-in user. */
export interface LinkedServer extends StoredServer {
  readonly serverPath: string;
  readonly supabaseLocalServerId: string;
}

const isBedrock = ({ serverType }: StoredServer): boolean => editionOf(serverType) === 'bedrock';

const readText = (path: string, read: (path: string) => Promise<string>): Promise<string> =>
  read(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return '';
    throw error;
  });

/**
 * Reads a settings file. Undefined while the file is being written: the file watcher reports the complete file later. Empty
 * for a new or lost file, which must not delete the shared settings.
 */
export async function readSharedFile(server: LinkedServer, key: ConfigKey): Promise<string | undefined> {
  const file = fileOf(key, isBedrock(server));
  const text = await readText(join(server.serverPath, file), readTextWithTimeout);
  const snapshotText = getSnapshotRawText(server.id, file);
  if (text.trim() === '') return snapshotText === undefined ? '' : undefined;
  return text === snapshotText ? text : undefined;
}

const ADDRESS = /^[\d.]+$|^[\da-f:.]+$/i;
const inOneLine = (text: unknown): string =>
  typeof text === 'string' ? text.replace(/[\s\0-\x1f]+/g, ' ') : '';

/** Commands for lists that a running Java Edition game never reads again. */
const COMMANDS: { readonly [Key in ConfigKey]?: { readonly adds: string; readonly removes: string } } = {
  'ops.json': { adds: 'op', removes: 'deop' },
  'banned-players.json': { adds: 'ban', removes: 'pardon' },
  'banned-ips.json': { adds: 'ban-ip', removes: 'pardon-ip' },
};

/** The commands that add and remove players in the running game. Entries on both lists stay as the game has them. */
export function listCommands(
  key: ConfigKey,
  text: string,
  rowText: string,
  names: ReadonlySet<string>,
): readonly string[] {
  const { adds, removes } = COMMANDS[key] ?? {};
  if (!adds || !removes) return [];
  const [present, sharedRows] = [rowsByName(text), rowsByName(rowText)];
  return [...names].flatMap((name) => {
    const [before, after] = [present.get(name), sharedRows.get(name)];
    const row = after ?? before;
    if (!row || (before && after)) return [];
    const target = String(row.ip ?? row.name ?? '');
    if (row.ip ? !ADDRESS.test(target) : !isValidPlayerName(target)) return [];
    const reason = after && adds !== 'op' ? inOneLine(after.reason) : '';
    return [`${after ? adds : removes} ${nameInCommand(target)} ${reason}`.trim()];
  });
}

async function writeList(server: LinkedServer, key: ConfigKey, before: string, text: string): Promise<void> {
  const path = join(server.serverPath, fileOf(key, isBedrock(server)));
  await replaceFileWith(path, async (file) => {
    await file.writeFile(text);
    // The file watcher reports the other change, and starts a new comparison.
    const now = await readText(path, readGameText);
    if (now !== before) throw new Error(`${path} was changed meanwhile`);
  });
}

/** Commands that make a running game reload a list. */
const RELOADS: { readonly [Key in ConfigKey]?: { readonly java?: string; readonly bedrock?: string } } = {
  'whitelist.json': { java: 'whitelist reload', bedrock: 'allowlist reload' },
  'ops.json': { bedrock: 'permission reload' },
};

const statusOf = ({ id }: LinkedServer) => getCachedServerStatus(id)?.status ?? 'offline';
const reloadOf = (server: LinkedServer, key: ConfigKey) =>
  RELOADS[key]?.[isBedrock(server) ? 'bedrock' : 'java'];

/** Whether a running game would overwrite changes of a list with the copy in its memory. */
export const isWrittenByGame = (server: LinkedServer, key: ConfigKey): boolean =>
  statusOf(server) !== 'offline' &&
  !isBedrock(server) &&
  key !== 'server.properties' &&
  key !== 'scheduled-tasks.json' &&
  reloadOf(server, key) === undefined;

async function applyToList(server: LinkedServer, key: ConfigKey, change: Change): Promise<string> {
  const { text, rowText, names } = change;
  const status = statusOf(server);
  if (status === 'starting' || status === 'stopping') return text; // the next status change starts a new comparison
  if (isWrittenByGame(server, key)) {
    for (const command of listCommands(key, text, rowText, names)) {
      const { refusal } = await sendPlayerCommand(server.id, command);
      if (refusal) console.warn(`[propertiesSync] ${server.name}: ${command}: ${refusal}`);
    }
    // The game decides what to write, so the file is read again.
    return readText(join(server.serverPath, fileOf(key, isBedrock(server))), readTextWithTimeout);
  }
  const changed = SERVER_CONFIG_FILES[key].form.copyEntries(rowText, text, names);
  await writeList(server, key, text, changed);
  const reload = reloadOf(server, key);
  if (status === 'online' && reload) await sendCommand(server.id, reload);
  return changed;
}

interface Change {
  /** The content of the local file. */
  readonly text: string;
  readonly rowText: string;
  /** The names of the entries to copy from the row. */
  readonly names: ReadonlySet<string>;
}

/**
 * Applies another member's change to a file, and to a running game where possible. Returns the new content, because the file
 * may change again at once.
 */
export async function applyToSharedFile(
  server: LinkedServer,
  key: ConfigKey,
  change: Change,
): Promise<string> {
  const { rowText, names } = change;
  let written = change.text;
  if (key === 'server.properties') {
    const row = parseServerPropertiesRobust(rowText, server.serverType);
    await changeServerProperties(server, (present) => {
      const changed = takeProperties(row, present, names);
      written = serializeServerPropertiesRobust(changed);
      return changed;
    });
  } else if (key === 'scheduled-tasks.json') {
    const incoming = readRows(rowText) ?? [];
    await changeScheduledTasks(server.id, (tasks) => {
      const changed = applyScheduledTasks(tasks, incoming, names);
      written = JSON.stringify(changed);
      return changed;
    });
  } else written = await applyToList(server, key, change);
  return written;
}
