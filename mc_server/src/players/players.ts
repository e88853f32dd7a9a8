import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { FailureError, knownFailureOf } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { offlineUuid } from '#node/offline-player';
import { isWithin } from '#node/paths';
import { services } from '#node/services';
import { isBanInForce } from '#shared/rules/bans';
import { buildPlayerConsoleCommand, nameInCommand, parsePlayerCommand } from '#shared/rules/player-commands';
import { isValidPlayerName } from '#shared/rules/player-lines';
import { PLAYER_FILES } from '#shared/rules/server-kinds';
import type { PlayerRow } from '#shared/types/control/players';
import { config } from '../configuration';
import { getOnlinePlayers } from '../console';
import { deletePlayerFiles, readServerProperty } from '../files';
import { isServerRunning, sendServerCommand } from '../game';
import { Refusal } from '../refusal';
import {
  addToList,
  gameTime,
  isOnList,
  type ListFile,
  readJsonList,
  removeFromList,
  sameName,
} from './lists';
import { findIdSource, isForeignId, mayBeOutdated } from './player-ids';

/** A player's name without surrounding spaces, valid in lists and commands. */
export function checkedName(name: string): string {
  if (!isValidPlayerName(name)) throw new Refusal(400, 'invalid player name');
  return name.trim();
}

/** The running game reads the files only at its start or when it is told to. */
function sendToRunningGame(command: string): void {
  if (!isServerRunning()) return;
  try {
    sendServerCommand(command);
  } catch (error) {
    if (error instanceof FailureError) throw error; // any other error means that the game has just ended
  }
}

/** The rows of a player in the server's cache of names. */
const findCached = async (name: string, id: 'uuid' | 'xuid'): Promise<readonly PlayerRow[]> =>
  (await readJsonList('usercache.json')).filter((row) => sameName(row.name, name) && row[id]);

const withoutDashes = (uuid: string): string => uuid.replaceAll('-', '').toLowerCase();
const withDashes = (uuid: string): string =>
  uuid.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');

/** Asks the game vendor for the id of a player. Returns undefined if no account has the name. */
async function lookupProfileUuid(name: string): Promise<string | undefined> {
  try {
    const url = `${services().minecraftProfiles}/users/profiles/minecraft/${encodeURIComponent(name)}`;
    const profile = (await requestJson(url)) as { readonly id?: string } | undefined;
    return profile?.id && withDashes(profile.id);
  } catch (error) {
    if (error instanceof HttpError && [400, 404].includes(error.status)) return undefined;
    if (knownFailureOf(error)) throw error;
    throw new FailureError('serviceSilent', { service: 'Minecraft' }, { cause: error });
  }
}

const CACHED_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * The ids of a player for a list. A Bedrock player is known only after a visit to this server. A claimed id is
 * accepted only when the name belongs to it.
 */
async function identify(name: string, isBedrock: boolean, claimedId?: string): Promise<PlayerRow> {
  if (isBedrock) {
    const [cached] = await findCached(name, 'xuid');
    if (!cached) throw new FailureError('playerNeverJoined', { player: name });
    // The id of a Java account is not comparable with Bedrock ids.
    const isOther = /^\d+$/.test(claimedId ?? '') && claimedId !== cached.xuid;
    if (isOther) throw new FailureError('playerIsSomebodyElse', { player: name });
    return cached;
  }
  const source = await findIdSource();
  // A server that makes ids from names accepts any name, so there is no id to compare.
  const isClaimed = (uuid = '') =>
    claimedId === undefined || source === 'names' || withoutDashes(uuid) === withoutDashes(claimedId);
  const cached = (await findCached(name, 'uuid')).filter(
    ({ uuid }) => !isForeignId(uuid, source) && isClaimed(uuid),
  );
  const current = cached.find((row) => !mayBeOutdated(row));
  if (current) return current;
  const [outdated] = cached;
  const uuid =
    source === 'names'
      ? offlineUuid(name)
      : await lookupProfileUuid(name).catch((error) => {
          if (!outdated) throw error;
        });
  if (!uuid && outdated) return outdated;
  if (!uuid) throw new FailureError('playerNotFound', { player: name });
  if (!isClaimed(uuid)) throw new FailureError('playerIsSomebodyElse', { player: name });
  const row = { uuid, name, expiresOn: gameTime(Date.now() + CACHED_MS) };
  await addToList('usercache.json', row, {
    isPresent: () => false,
    replaces: (other) =>
      other.uuid === uuid || (sameName(other.name, name) && isForeignId(other.uuid, source)),
  });
  return row;
}

interface List {
  readonly name: keyof (typeof PLAYER_FILES)['java'];
  /** The commands that make a running game read the file again. */
  readonly reload?: { readonly java?: string; readonly bedrock?: string };
  /** Returns further fields beside the name and the id. */
  readonly rowOf: (player: PlayerRow, isBedrock: boolean, reason: string) => PlayerRow;
}

const LISTS = {
  whitelist: {
    name: 'whitelist',
    reload: { java: 'whitelist reload', bedrock: 'allowlist reload' },
    rowOf: ({ uuid, xuid, name }, isBedrock) => (isBedrock ? { name, xuid } : { uuid, name }),
  },
  operators: {
    name: 'operators',
    reload: { bedrock: 'permission reload' },
    rowOf: ({ uuid, xuid, name }, isBedrock) =>
      isBedrock
        ? { name, permission: 'operator', xuid }
        : { uuid, name, level: 4, bypassesPlayerLimit: false },
  },
  bans: {
    name: 'bans',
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

const fileOf = ({ name }: List, isBedrock: boolean): ListFile =>
  PLAYER_FILES[isBedrock ? 'bedrock' : 'java'][name];

const reloadCommand = ({ reload }: List, isBedrock: boolean): string | undefined =>
  isBedrock ? reload?.bedrock : reload?.java;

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
  const file = fileOf(list, isBedrock);
  const player = adds ? await identify(name, isBedrock, playerId) : undefined;
  const gameCommand = buildPlayerConsoleCommand({ cmd, subcmd, playerName: name });
  const tellGame = () => sendToRunningGame(cmd === 'ban' ? `${gameCommand} ${reason}`.trim() : gameCommand);
  const reload = reloadCommand(list, isBedrock);
  // The game refuses to ban a player who is banned for a time.
  if (cmd === 'ban' && (await isBannedForTime(name))) sendToRunningGame(`pardon ${nameInCommand(name)}`);
  if (!reload) tellGame();
  if (player) await putOnList(file, list.rowOf({ ...player, name }, isBedrock, reason), isBedrock);
  else await takeOffList(file, name, isBedrock);
  if (!reload) return;
  // The game refuses commands about players whom it does not know, but accepts them from the file.
  sendToRunningGame(reload);
  // Bedrock's command would remove all players who have had this name.
  if (!isBedrock || list !== LISTS.whitelist) tellGame();
}

const isBannedForTime = async (name: string): Promise<boolean> =>
  (await readJsonList('banned-players.json')).some(
    (row) => sameName(row.name, name) && !isBanInForce(row, Number.POSITIVE_INFINITY),
  );

async function takeOffList(file: ListFile, name: string, isBedrock: boolean): Promise<void> {
  const idOf = ({ uuid, xuid }: PlayerRow) => (isBedrock ? xuid : uuid);
  const cached = (await readJsonList('usercache.json')).filter(idOf);
  const ids = cached.filter((row) => sameName(row.name, name)).map(idOf);
  const others = ids.length > 0 ? cached.map(idOf) : []; // they had this name before
  const isSamePlayer = (row: PlayerRow) =>
    ids.includes(idOf(row)) ||
    row.xuid === name || // the window shows the id of a Bedrock player whose name is unknown
    (sameName(row.name, name) && !others.includes(idOf(row)));
  await removeFromList(file, (row) => isSamePlayer(row) && isOnList(file, row));
}

/** Adds a player to a list, in place of rows that do not apply, or not for ever. */
async function putOnList(file: ListFile, row: PlayerRow, isBedrock: boolean): Promise<void> {
  const source = isBedrock ? 'accounts' : await findIdSource();
  // Bedrock's allowlist may contain names without ids.
  const isSame = ({ uuid, xuid, name }: PlayerRow) =>
    isBedrock ? (xuid ? xuid === row.xuid : sameName(name, row.name)) : uuid === row.uuid;
  const isLasting = (other: PlayerRow) => isOnList(file, other, Number.POSITIVE_INFINITY);
  await addToList(file, row, {
    isPresent: (other) => isSame(other) && isLasting(other),
    replaces: (other) =>
      isSame(other) ? !isLasting(other) : other.name === row.name && isForeignId(other.uuid, source),
  });
}

const LONGEST_LEAVE_MS = 5000;
const STEP_MS = 100;

/** Kicks a player and waits until the game has saved their data, which would otherwise replace deleted files. */
async function kick(name: string): Promise<void> {
  sendToRunningGame(`kick ${nameInCommand(name)} Player data has been deleted.`);
  const isOnline = () => isServerRunning() && getOnlinePlayers().some((player) => sameName(player, name));
  if (!isOnline()) return;
  for (let waited = 0; isOnline() && waited < LONGEST_LEAVE_MS; waited += STEP_MS) await sleep(STEP_MS);
  if (isOnline()) throw new FailureError('playerStillPlays', { player: name });
  await sleep(3 * STEP_MS); // the game reports that a player has left just before it saves their data
}

/**
 * Deletes all data about a player in the server folder. The name may be unknown. The lists come last, because they
 * contain what the user needs to try again.
 */
export async function deletePlayerData(
  name: string | undefined,
  playerId: string,
  isBedrock: boolean,
): Promise<void> {
  if (/[/\\]/.test(playerId)) throw new Refusal(400, 'invalid playerId');
  if (name !== undefined) await kick(name);
  const { serverDir } = config();
  const world = isBedrock
    ? undefined
    : resolve(serverDir, (await readServerProperty('level-name')) || 'world');
  const isOutside = world !== undefined && !isWithin(world, serverDir);
  if (world !== undefined && !isOutside) await deletePlayerFiles(playerId, world);
  if (name !== undefined) {
    // The running game keeps its lists in memory and would write them again.
    for (const command of isBedrock ? ['deop'] : ['whitelist remove', 'deop', 'pardon']) {
      sendToRunningGame(`${command} ${nameInCommand(name)}`);
    }
  }
  const files: readonly ListFile[] = isBedrock
    ? ['allowlist.json', 'permissions.json', 'usercache.json']
    : ['whitelist.json', 'ops.json', 'banned-players.json', 'usercache.json'];
  // Bedrock's allowlist may contain names without ids, and the caller then sends the name as the id.
  const isSamePlayer = ({ uuid, xuid, name: rowName }: PlayerRow) =>
    isBedrock ? (xuid || rowName) === playerId || (!xuid && rowName === name) : uuid === playerId;
  for (const file of files) await removeFromList(file, isSamePlayer);
  for (const list of Object.values(LISTS)) {
    const reload = reloadCommand(list, isBedrock);
    if (reload) sendToRunningGame(reload);
  }
  // Other servers may use a world outside the server folder.
  if (isOutside) throw new FailureError('playerFilesOutside', { folder: world });
}
