import { setTimeout as sleep } from 'node:timers/promises';
import { FailureError } from '#node/failure';
import { requestJson } from '#node/http';
import { offlineUuid } from '#node/offline-player';
import { services } from '#node/services';
import { buildPlayerConsoleCommand, nameInCommand, parsePlayerCommand } from '#shared/rules/player-commands';
import { isValidPlayerName } from '#shared/rules/player-lines';
import type { PlayerRow } from '#shared/types/control/players';
import { getOnlinePlayers } from '../console';
import { deletePlayerFiles, readServerProperty } from '../files';
import { isServerRunning, sendServerCommand } from '../game';
import { Refusal } from '../refusal';
import { addToList, type ListFile, readJsonList, removeFromList } from './lists';

/** A player's name without surrounding spaces, valid in lists and commands. */
export function checkedName(name: string): string {
  if (!isValidPlayerName(name)) throw new Refusal(400, 'invalid player name');
  return name.trim();
}

const sameName = (one = '', other = '') => one.toLowerCase() === other.toLowerCase();

/** The running game reads the files only at its start, so it also gets a command. */
function sendToRunningGame(command: string): void {
  if (!isServerRunning()) return;
  try {
    sendServerCommand(command);
  } catch {} // the game has just ended
}

/** A Bedrock game removes an absent player's permission only when it reads the file again. */
const reloadPermissions = (isBedrock: boolean): void => {
  if (isBedrock) sendToRunningGame('permission reload');
};

/** The player's row in the server's cache of names. */
const findCached = async (name: string, id: 'uuid' | 'xuid'): Promise<PlayerRow | undefined> =>
  (await readJsonList('usercache.json')).find((row) => sameName(row.name, name) && row[id]);

const withoutDashes = (uuid: string): string => uuid.replaceAll('-', '').toLowerCase();
const withDashes = (uuid: string): string =>
  uuid.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');

/** Asks the game vendor for the id of a player. */
async function lookupProfileUuid(name: string): Promise<string | undefined> {
  try {
    const url = `${services().minecraftProfiles}/users/profiles/minecraft/${encodeURIComponent(name)}`;
    const { id } = (await requestJson(url)) as { readonly id: string };
    return withDashes(id);
  } catch {
    return undefined;
  }
}

const CACHED_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * The ids of a player for a list. A Bedrock player is known only after a visit to this server. A claimed id is
 * accepted only when the name belongs to it.
 */
async function identify(name: string, isBedrock: boolean, claimedId?: string): Promise<PlayerRow> {
  const cached = await findCached(name, isBedrock ? 'xuid' : 'uuid');
  if (isBedrock) {
    if (!cached) throw new FailureError('playerNeverJoined', { player: name });
    // The id of a Java account is not comparable with Bedrock ids.
    const isOther = /^\d+$/.test(claimedId ?? '') && claimedId !== cached.xuid;
    if (isOther) throw new FailureError('playerIsSomebodyElse', { player: name });
    return cached;
  }
  // A server in offline mode accepts any name, so there is no id to compare.
  const isOffline = (await readServerProperty('online-mode')) === 'false';
  const isClaimed = (uuid = '') =>
    claimedId === undefined || isOffline || withoutDashes(uuid) === withoutDashes(claimedId);
  if (cached && isClaimed(cached.uuid)) return cached;
  const uuid = isOffline ? offlineUuid(name) : await lookupProfileUuid(name);
  if (!uuid) throw new FailureError('playerNotFound', { player: name });
  if (!isClaimed(uuid)) throw new FailureError('playerIsSomebodyElse', { player: name });
  const expires = new Date(Date.now() + CACHED_MS).toISOString();
  const row = { uuid, name, expiresOn: `${expires.slice(0, 10)} ${expires.slice(11, 19)} +0000` };
  await addToList('usercache.json', row, (other) => other.uuid === uuid);
  return row;
}

interface List {
  readonly java: ListFile;
  readonly bedrock: ListFile;
  /** Returns further fields beside the name and the id. */
  readonly rowOf: (player: PlayerRow, isBedrock: boolean, reason: string) => PlayerRow;
}

const LISTS = {
  whitelist: {
    java: 'whitelist.json',
    bedrock: 'allowlist.json',
    rowOf: ({ uuid, xuid, name }, isBedrock) => (isBedrock ? { name, xuid } : { uuid, name }),
  },
  operators: {
    java: 'ops.json',
    bedrock: 'permissions.json',
    rowOf: ({ uuid, xuid, name }, isBedrock) =>
      isBedrock
        ? { name, permission: 'operator', xuid }
        : { uuid, name, level: 4, bypassesPlayerLimit: false },
  },
  bans: {
    java: 'banned-players.json',
    bedrock: 'banned-players.json',
    rowOf: ({ uuid, xuid, name }, isBedrock, reason) =>
      isBedrock
        ? { name, xuid }
        : {
            uuid,
            name,
            created: new Date().toISOString(),
            source: 'Server',
            expires: 'forever',
            reason,
          },
  },
} satisfies Record<string, List>;

const CHANGES: ReadonlyMap<string, { readonly list: List; readonly adds: boolean }> = new Map([
  ['op', { list: LISTS.operators, adds: true }],
  ['deop', { list: LISTS.operators, adds: false }],
  ['whitelist add', { list: LISTS.whitelist, adds: true }],
  ['whitelist remove', { list: LISTS.whitelist, adds: false }],
  ['ban', { list: LISTS.bans, adds: true }],
  ['pardon', { list: LISTS.bans, adds: false }],
]);

interface Particulars {
  /** The reason for a ban. */
  readonly reason?: string;
  /** The id that the caller claims for the player. */
  readonly playerId?: string;
}

/** Changes a list according to a console command, and sends the command to a running game. */
export async function modifyPlayerList(
  text: string,
  isBedrock: boolean,
  { reason = '', playerId }: Particulars = {},
): Promise<void> {
  if (/[\r\n]/.test(reason)) throw new FailureError('reasonWithLineBreak');
  const command = parsePlayerCommand(text);
  if (!command?.playerName) throw new Error('Missing player name');
  const { cmd, subcmd } = command;
  const name = checkedName(command.playerName);
  const change = CHANGES.get([cmd, ...(subcmd ? [subcmd] : [])].join(' '));
  if (!change) throw new Error(`Unsupported command: ${cmd}`);
  const { list, adds } = change;
  const known = adds
    ? await identify(name, isBedrock, playerId)
    : await findCached(name, isBedrock ? 'xuid' : 'uuid');
  const told = buildPlayerConsoleCommand({ cmd, subcmd, playerName: name });
  sendToRunningGame(cmd === 'ban' ? `${told} ${reason}`.trim() : told);
  const file = isBedrock ? list.bedrock : list.java;
  const hasId = ({ uuid, xuid }: PlayerRow) =>
    (uuid !== undefined && uuid === known?.uuid) || (xuid !== undefined && xuid === known?.xuid);
  if (adds) {
    await addToList(file, list.rowOf({ ...known, name }, isBedrock, reason), (row) => row.name === name);
  } else {
    await removeFromList(file, (row) => sameName(row.name, name) || hasId(row));
  }
  if (list === LISTS.operators) reloadPermissions(isBedrock);
}

const LONGEST_LEAVE_MS = 5000;
const STEP_MS = 100;

/** Kicks a player and waits until the game has saved their data, which would otherwise restore deleted files. */
async function kick(name: string): Promise<void> {
  sendToRunningGame(`kick ${nameInCommand(name)} Player data has been deleted.`);
  const isOnline = () => isServerRunning() && getOnlinePlayers().some((player) => sameName(player, name));
  if (!isOnline()) return;
  for (let waited = 0; isOnline() && waited < LONGEST_LEAVE_MS; waited += STEP_MS) await sleep(STEP_MS);
  await sleep(3 * STEP_MS); // the game reports that a player has left just before it saves their data
}

/** Deletes all data about a player in the server folder. The name may be unknown. */
export async function deletePlayerData(
  name: string | undefined,
  playerId: string,
  isBedrock: boolean,
): Promise<void> {
  if (/[/\\]/.test(playerId)) throw new Refusal(400, 'invalid playerId');
  if (name !== undefined) {
    await kick(name);
    // The running game keeps its lists in memory and would write them again.
    for (const command of ['whitelist remove', 'deop', ...(isBedrock ? [] : ['pardon'])]) {
      sendToRunningGame(`${command} ${nameInCommand(name)}`);
    }
  }
  const files: readonly ListFile[] = isBedrock
    ? ['allowlist.json', 'permissions.json', 'usercache.json']
    : ['whitelist.json', 'ops.json', 'banned-players.json', 'usercache.json'];
  const isThem = (row: PlayerRow) =>
    isBedrock ? row.xuid === playerId || (name !== undefined && row.name === name) : row.uuid === playerId;
  for (const file of files) await removeFromList(file, isThem);
  reloadPermissions(isBedrock);
  if (isBedrock) return;
  const world = (await readServerProperty('level-name')) || 'world';
  await deletePlayerFiles(playerId, world).catch(() => {}); // a world outside the server folder must not be changed
}
