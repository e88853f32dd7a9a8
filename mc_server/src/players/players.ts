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

/** A name that can stand in a list and in a command, without blanks around it. */
export function checkedName(name: string): string {
  if (!isValidPlayerName(name)) throw new Refusal(400, 'invalid player name');
  return name.trim();
}

const sameName = (one = '', other = '') => one.toLowerCase() === other.toLowerCase();

/** The game's own lists follow the files only when it starts. */
function tellGame(command: string): void {
  if (!isServerRunning()) return;
  try {
    sendServerCommand(command);
  } catch {} // it has just ended
}

/** A Bedrock game takes the right from players who are away only when it reads the file anew. */
const tellPermissions = (isBedrock: boolean): void => {
  if (isBedrock) tellGame('permission reload');
};

/** What the server knows of a player by name. */
const findCached = async (name: string, id: 'uuid' | 'xuid'): Promise<PlayerRow | undefined> =>
  (await readJsonList('usercache.json')).find((row) => sameName(row.name, name) && row[id]);

const withoutDashes = (uuid: string): string => uuid.replaceAll('-', '').toLowerCase();
const withDashes = (uuid: string): string =>
  uuid.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');

/** Asks the game vendor. */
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
 * The ids of somebody who is to be put on a list. A player on Bedrock is known only from having been here. Whoever claims
 * an id gets on it only if the name belongs to that id.
 */
async function identify(name: string, isBedrock: boolean, claimedId?: string): Promise<PlayerRow> {
  const cached = await findCached(name, isBedrock ? 'xuid' : 'uuid');
  if (isBedrock) {
    if (!cached) throw new FailureError('playerNeverJoined', { player: name });
    // The id of a Java account says nothing here.
    const isOther = /^\d+$/.test(claimedId ?? '') && claimedId !== cached.xuid;
    if (isOther) throw new FailureError('playerIsSomebodyElse', { player: name });
    return cached;
  }
  // Such a server believes everybody's name, so that there is no id to compare.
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
  /** The row of a player beside the name and the id. */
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
  /** Of a ban. */
  readonly reason?: string;
  /** Who the player claims to be. */
  readonly playerId?: string;
}

/** Changes a list as a console command says, and has a running game do the same. */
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
  tellGame(cmd === 'ban' ? `${told} ${reason}`.trim() : told);
  const file = isBedrock ? list.bedrock : list.java;
  const hasId = ({ uuid, xuid }: PlayerRow) =>
    (uuid !== undefined && uuid === known?.uuid) || (xuid !== undefined && xuid === known?.xuid);
  if (adds) {
    await addToList(file, list.rowOf({ ...known, name }, isBedrock, reason), (row) => row.name === name);
  } else {
    await removeFromList(file, (row) => sameName(row.name, name) || hasId(row));
  }
  if (list === LISTS.operators) tellPermissions(isBedrock);
}

const LONGEST_LEAVE_MS = 5000;
const STEP_MS = 100;

/** The game saves a player once more who leaves: whatever is deleted before comes back. */
async function kick(name: string): Promise<void> {
  tellGame(`kick ${nameInCommand(name)} Player data has been deleted.`);
  const isOnline = () => isServerRunning() && getOnlinePlayers().some((player) => sameName(player, name));
  if (!isOnline()) return;
  for (let waited = 0; isOnline() && waited < LONGEST_LEAVE_MS; waited += STEP_MS) await sleep(STEP_MS);
  await sleep(3 * STEP_MS); // it tells that somebody has left just before it saves them
}

/** Removes everything that the folder keeps about a player. The name may be unknown. */
export async function deletePlayerData(
  name: string | undefined,
  playerId: string,
  isBedrock: boolean,
): Promise<void> {
  if (/[/\\]/.test(playerId)) throw new Refusal(400, 'invalid playerId');
  if (name !== undefined) {
    await kick(name);
    // It keeps its lists in mind, and would write them anew.
    for (const command of ['whitelist remove', 'deop', ...(isBedrock ? [] : ['pardon'])]) {
      tellGame(`${command} ${nameInCommand(name)}`);
    }
  }
  const files: readonly ListFile[] = isBedrock
    ? ['allowlist.json', 'permissions.json', 'usercache.json']
    : ['whitelist.json', 'ops.json', 'banned-players.json', 'usercache.json'];
  const isThem = (row: PlayerRow) =>
    isBedrock ? row.xuid === playerId || (name !== undefined && row.name === name) : row.uuid === playerId;
  for (const file of files) await removeFromList(file, isThem);
  tellPermissions(isBedrock);
  if (isBedrock) return;
  const world = (await readServerProperty('level-name')) || 'world';
  await deletePlayerFiles(playerId, world).catch(() => {}); // a world elsewhere is not ours to change
}
