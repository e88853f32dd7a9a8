import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { readTextWithTimeout } from '#node/folders/folder-timeout';
import { readGameText } from '#node/game-text';
import { replaceFileWith } from '#node/safe-file';
import { nameInCommand } from '#shared/rules/player-commands';
import { isValidPlayerName } from '#shared/rules/player-lines';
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
import { type ConfigKey, fileOf, readRows, rowsByName, SERVER_CONFIG_FILES, takeProperties } from './texts';

/** A server of this computer that the signed-in user shares with others. */
export interface LinkedServer extends StoredServer {
  readonly serverPath: string;
  readonly supabaseLocalServerId: string;
}

const isBedrock = ({ serverType }: StoredServer): boolean => serverType === 'bedrock';

const readText = (path: string, read: (path: string) => Promise<string>): Promise<string> =>
  read(path).catch((error) => {
    if (codeOf(error) === 'ENOENT') return '';
    throw error;
  });

/**
 * What a file says. Undefined while it is being written: those who watch the file tell when it is whole. Empty when it
 * is new or lost, which is nobody's wish to delete what stood in it.
 */
export async function readSharedFile(server: LinkedServer, key: ConfigKey): Promise<string | undefined> {
  const file = fileOf(key, isBedrock(server));
  const text = await readText(join(server.serverPath, file), readTextWithTimeout);
  const known = getSnapshotRawText(server.id, file);
  if (text.trim() === '') return known === undefined ? '' : undefined;
  return text === known ? text : undefined;
}

const ADDRESS = /^[\d.]+$|^[\da-f:.]+$/i;
const inOneLine = (text: unknown): string =>
  typeof text === 'string' ? text.replace(/[\s\0-\x1f]+/g, ' ') : '';

/** How a running game of the Java Edition is told of a list that it never reads again. */
const COMMANDS: { readonly [Key in ConfigKey]?: { readonly adds: string; readonly removes: string } } = {
  'ops.json': { adds: 'op', removes: 'deop' },
  'banned-players.json': { adds: 'ban', removes: 'pardon' },
  'banned-ips.json': { adds: 'ban-ip', removes: 'pardon-ip' },
};

/** The commands that make the game's own list the same. What stands on both lists stays as the game has it. */
export function listCommands(
  key: ConfigKey,
  text: string,
  rowText: string,
  names: ReadonlySet<string>,
): readonly string[] {
  const { adds, removes } = COMMANDS[key] ?? {};
  if (!adds || !removes) return [];
  const [present, wanted] = [rowsByName(text), rowsByName(rowText)];
  return [...names].flatMap((name) => {
    const [before, after] = [present.get(name), wanted.get(name)];
    const row = after ?? before;
    if (!row || (before && after)) return [];
    const who = String(row.ip ?? row.name ?? '');
    if (row.ip ? !ADDRESS.test(who) : !isValidPlayerName(who)) return [];
    const reason = after && adds !== 'op' ? inOneLine(after.reason) : '';
    return [`${after ? adds : removes} ${nameInCommand(who)} ${reason}`.trim()];
  });
}

async function writeList(server: LinkedServer, key: ConfigKey, before: string, text: string): Promise<void> {
  const path = join(server.serverPath, fileOf(key, isBedrock(server)));
  await replaceFileWith(path, async (file) => {
    await file.writeFile(text);
    // Whoever has changed it meanwhile is heard of in a moment.
    const now = await readText(path, readGameText);
    if (now !== before) throw new Error(`${path} was changed meanwhile`);
  });
}

/** Has a running game read a list anew. Some lists it reads only when it starts. */
const RELOADS: { readonly [Key in ConfigKey]?: { readonly java?: string; readonly bedrock?: string } } = {
  'whitelist.json': { java: 'whitelist reload', bedrock: 'whitelist reload' },
  'ops.json': { bedrock: 'permission reload' },
};

const statusOf = ({ id }: LinkedServer) => getCachedServerStatus(id)?.status ?? 'offline';
const reloadOf = (server: LinkedServer, key: ConfigKey) =>
  RELOADS[key]?.[isBedrock(server) ? 'bedrock' : 'java'];

/** Whether a running game writes a list from its own memory, over whatever stands there. */
export const isKeptByGame = (server: LinkedServer, key: ConfigKey): boolean =>
  statusOf(server) !== 'offline' &&
  !isBedrock(server) &&
  key !== 'server.properties' &&
  key !== 'scheduled-tasks.json' &&
  reloadOf(server, key) === undefined;

async function applyToList(server: LinkedServer, key: ConfigKey, change: Change): Promise<string> {
  const { text, rowText, names } = change;
  const status = statusOf(server);
  if (status === 'starting' || status === 'stopping') return text; // done when the game has started, or has ended
  if (isKeptByGame(server, key)) {
    for (const command of listCommands(key, text, rowText, names)) {
      const { refusal } = await sendPlayerCommand(server.id, command);
      if (refusal) console.warn(`[propertiesSync] ${server.name}: ${command}: ${refusal}`);
    }
    // Only the file tells what the game has made of it.
    return readText(join(server.serverPath, fileOf(key, isBedrock(server))), readTextWithTimeout);
  }
  const changed = SERVER_CONFIG_FILES[key].form.take(rowText, text, names);
  await writeList(server, key, text, changed);
  const reload = reloadOf(server, key);
  if (status === 'online' && reload) await sendCommand(server.id, reload);
  return changed;
}

interface Change {
  /** What the file says. */
  readonly text: string;
  readonly rowText: string;
  /** What of the row the file is to say too. */
  readonly names: ReadonlySet<string>;
}

/**
 * Brings a change of somebody else into a file, and into a running game where that is possible. Answers what the file said
 * then: it may be changed again at once.
 */
export async function applyToSharedFile(
  server: LinkedServer,
  key: ConfigKey,
  change: Change,
): Promise<string> {
  const { rowText, names } = change;
  let written = change.text;
  if (key === 'server.properties') {
    const row = parseServerPropertiesRobust(rowText);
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
