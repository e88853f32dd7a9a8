/* Player commands from the window: whitelist, kicks, bans and operators. The control service changes the lists. */

import { errorOf, FailureError, failureOf, toPlainResult } from '#node/failure';
import { nameInCommand, parsePlayerCommand } from '#shared/rules/player-commands';
import { isValidPlayerName } from '#shared/rules/player-lines';
import { editionOf } from '#shared/rules/server-kinds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PlainResult } from '#shared/types/result';
import type { StoredServer } from '#shared/types/server-record';
import { handle, handlePlain } from '../../../channels';
import {
  askService,
  getMcConnectionForServerId,
  getOrSpawnMcConnectionForServerId,
  McServerHttpError,
} from '../control-service';
import { checkFolderTakesChanges, getServerRecord, getServersPath } from '../list';
import { removePlayerFromCache, sendPlayerCommand } from '../live';
import { refreshServerProperties } from '../properties';

/** Checks a player name, so that it cannot add another command to the console. */
function checkedName(player: string): string {
  if (!isValidPlayerName(player)) throw new FailureError('playerNameInvalid', { player });
  // The commands are built from this trimmed form, not from the argument.
  return player.trim();
}

/** Finds a server whose folder can be changed. Other members get no changes from a copy that was never started. */
async function findChangeableServer(serverId: string): Promise<StoredServer> {
  // An unknown server and one without a path get the same error. The folder is checked last, and
  // callers ask for the control service only after all these checks, so none is started for a
  // server that refuses changes.
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) throw new Error('Server path not found');
  if (server.multihostSetupPending) throw new FailureError('playersOfNewCopy', { server: server.name });
  await checkFolderTakesChanges(server);
  return server;
}

const isBedrock = ({ serverType }: StoredServer): boolean => editionOf(serverType) === 'bedrock';

async function modifyPlayer(serverId: string, command: string, reason?: string): Promise<void> {
  if (!serverId || !command) throw new Error('Missing serverId or command');
  const parsed = parsePlayerCommand(command);
  if (!parsed?.playerName) throw new Error('Missing player name');
  // Called only for its exception; the result is not needed, because the command is passed on
  // whole.
  checkedName(parsed.playerName);
  const server = await findChangeableServer(serverId);
  // These commands do not change a player list.
  if (parsed.cmd === 'kick' || parsed.cmd === 'ban-ip')
    throw new Error('Unsupported command for modification');
  // Unlike the commands to a running game, a change to a list may start the control service, so
  // the game itself need not be running.
  const service = await getOrSpawnMcConnectionForServerId(serverId);
  const body = { command, isBedrock: isBedrock(server), reason };
  await askService(service, 'POST /players/modify', { body });
}

/** Adds a player to the whitelist. Throws if the id belongs to another player. */
export async function addToWhitelist(serverId: string, player: string, playerId: string): Promise<void> {
  const server = await findChangeableServer(serverId);
  const command = `whitelist add ${nameInCommand(checkedName(player))}`;
  const service = await getOrSpawnMcConnectionForServerId(serverId);
  const body = { command, isBedrock: isBedrock(server), playerId };
  // Rebuilds the service's error from its failure, so that the caller gets the reason, and keeps
  // the original as the cause.
  await askService(service, 'POST /players/modify', { body }).catch((error) => {
    throw errorOf(failureOf(error), { cause: error });
  });
}

async function deletePlayerData(serverId: string, playerId: string, playerName?: string) {
  const server = await findChangeableServer(serverId);
  // Data is deleted by id, so a name alone is not enough. For "Steve" without an id, the message
  // ends with "for 'Steve'".
  if (!playerId) {
    throw new Error(`Could not resolve player ID (UUID/XUID)${playerName ? ` for '${playerName}'` : ''}`);
  }
  // Without a name, the id takes its place in the path and in the message. The body carries the id
  // in both cases.
  const name = playerName ? checkedName(playerName) : playerId;
  const service = await getOrSpawnMcConnectionForServerId(serverId);
  await askService(service, 'DELETE /players/:playerName', {
    params: { playerName: name },
    body: { playerId, isBedrock: isBedrock(server) },
  });
  // Runs only after the service has succeeded, so a failed deletion leaves the player in the
  // cache.
  removePlayerFromCache(serverId, playerId);
  return { message: `Successfully deleted data files for player ${name}` };
}

/** The purpose of a command, for the error message if the server is not running. */
type Purpose = 'manage the whitelist' | 'kick players' | 'ban players' | 'unban players' | 'manage operators';

/**
 * Used while an error is being built, so a failed lookup must not hide that error; the id then
 * stands in for the name.
 */
const nameOf = async (serverId: string): Promise<string> =>
  (await getServerRecord(serverId).catch(() => undefined))?.name ?? serverId;

/** Sends commands to a running game. Sends all of them, then throws if the game refused one. */
async function sendCommands(
  serverId: string,
  purpose: Purpose,
  commands: () => string | Promise<readonly string[]>,
): Promise<PlainResult> {
  // Kept outside the callback, because the result of toPlainResult does not tell whether the
  // server was running.
  let isRunning = true;
  const result = await toPlainResult(async () => {
    try {
      isRunning = (await getMcConnectionForServerId(serverId)) !== null;
      // Builds the commands even if the server is down, so an invalid name is reported as such and
      // not as a server that must be started.
      const commandList = await commands();
      let refused: string | undefined;
      for (const command of typeof commandList === 'string' ? [commandList] : commandList) {
        // Nothing more is sent once the server is known to be down, whether from the start or
        // because the last command did not get through.
        if (!isRunning) break;
        const { sent, refusal } = await sendPlayerCommand(serverId, command);
        isRunning = sent;
        // Keeps the first refusal and goes on. If the second of three commands is refused, the
        // third is still sent, and the error then quotes the answer to the second.
        refused ??= refusal;
      }
      if (refused) throw new FailureError('gameRefused', { server: await nameOf(serverId), answer: refused });
    } catch (error) {
      // The game can stop after the check above, and the service then answers that it is not
      // running. This error is swallowed, so the code after the callback can give the advice to
      // start the server; other errors pass through.
      if (!(error instanceof McServerHttpError) || !/not running/i.test(error.responseBody)) throw error;
      isRunning = false;
    }
  });
  // A failure is returned first, so an invalid name or a refusal is not replaced by the message
  // about a stopped server.
  if (!result.success || isRunning) return result;
  const server = await nameOf(serverId);
  return {
    success: false,
    error: `Server is not running. Please start the server first to ${purpose}.`,
    failure: { code: 'serverMustRun', values: { server } },
  };
}

/** Kick commands for online players who are not on the whitelist. Operators may always join. */
async function getKickCommandsForNonWhitelisted(serverId: string): Promise<readonly string[]> {
  const service = await getMcConnectionForServerId(serverId);
  // An empty list is enough, since sendCommands finds out by itself that there is no connection.
  if (!service) return [];
  // If one request fails, no command is built. Without this, a missing list of operators would get
  // them kicked.
  const [online, whitelisted, operators] = await Promise.all([
    askService(service, 'GET /players/online'),
    askService(service, 'GET /players/whitelist'),
    askService(service, 'GET /players/ops'),
  ]);
  // Names are compared in lower case, so "steve" on the whitelist protects "Steve" in the game. An
  // entry without a name adds undefined, which matches no player.
  const allowedNames = new Set(
    [...whitelisted.players, ...operators.players].map(({ name }) => name?.toLowerCase()),
  );
  // An online name that fails the check is skipped instead of throwing, so it does not stop the
  // kicks of the others.
  return online.players
    .filter((name) => isValidPlayerName(name) && !allowedNames.has(name.toLowerCase()))
    .map((name) => `kick ${nameInCommand(name)} You are not on the whitelist`);
}

function banCommand(playerName: string, reason = ''): string {
  // A line break would end the ban command, and the console would take the rest of the reason as a
  // command of its own.
  if (/[\r\n]/.test(reason)) throw new FailureError('reasonWithLineBreak');
  // Without a reason, the trim removes the space left after the name.
  return `ban ${nameInCommand(checkedName(playerName))} ${reason}`.trim();
}

/** Channels that send one command followed by a player name. */
const COMMANDS = [
  [IPC_CHANNELS.ADD_WHITELIST_PLAYER, 'whitelist add', 'manage the whitelist'],
  [IPC_CHANNELS.REMOVE_WHITELIST_PLAYER, 'whitelist remove', 'manage the whitelist'],
  [IPC_CHANNELS.UNBAN_PLAYER, 'pardon', 'unban players'],
  [IPC_CHANNELS.MAKE_OPERATOR, 'op', 'manage operators'],
  [IPC_CHANNELS.REMOVE_OPERATOR, 'deop', 'manage operators'],
] as const;

export function registerPlayerHandlers(): void {
  handlePlain(IPC_CHANNELS.MODIFY_PLAYER, (_event, { serverId, command, reason }) =>
    modifyPlayer(serverId, command, reason),
  );
  handlePlain(IPC_CHANNELS.DELETE_PLAYER_DATA, (_event, { serverId, playerId, playerName }) =>
    deletePlayerData(serverId, playerId, playerName),
  );
  handlePlain(IPC_CHANNELS.REFRESH_SERVER_PROPERTIES, async (_event, { serverId }) =>
    refreshServerProperties({ id: serverId, serverPath: await getServersPath(serverId) }),
  );

  for (const [channel, command, purpose] of COMMANDS) {
    // The command is passed as a function, so the name is checked inside sendCommands and an
    // invalid one becomes a failed result instead of an exception in the handler.
    handle(channel, (_event, { serverId, playerName }) =>
      sendCommands(serverId, purpose, () => `${command} ${nameInCommand(checkedName(playerName))}`),
    );
  }
  handle(IPC_CHANNELS.BAN_PLAYER, (_event, { serverId, playerName, reason }) =>
    sendCommands(serverId, 'ban players', () => banCommand(playerName, reason)),
  );
  // The lists are fetched when the request arrives, so the kicks follow the whitelist and
  // operators of that moment.
  handle(IPC_CHANNELS.KICK_NON_WHITELISTED, (_event, { serverId }) =>
    sendCommands(serverId, 'kick players', () => getKickCommandsForNonWhitelisted(serverId)),
  );
}
