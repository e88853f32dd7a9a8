import { join } from 'node:path';
import { refusalOf } from '#node/failure';
import { readGameText } from '#node/game-text';
import { nextBanEnd } from '#shared/rules/bans';
import type { PlayerEntry } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, sendToWindow } from '../../../channels';
import { checkServerFolder, getServerRecord, isBedrockServerId } from '../list';
import {
  PLAYER_LISTS,
  type PlayerList,
  type PlayerNames,
  type PlayerSnapshots,
  playerListFile,
  playerRows,
  readList,
  readPlayerNames,
} from './player-rows';
import { WindowSubscriptions } from './window-subscriptions';

const NO_PLAYERS: PlayerSnapshots = {
  ops: new Map(),
  whitelist: new Map(),
  banned: new Map(),
  usercache: new Map(),
};

/** The players in the files of each server, and the resulting rows for the window. */
const fileSnapshots = new Map<string, PlayerSnapshots>();
const playerDataCache = new Map<string, readonly PlayerEntry[]>();
const subscribers = new WindowSubscriptions();

const snapshotsOf = (serverId: string): PlayerSnapshots => fileSnapshots.get(serverId) ?? NO_PLAYERS;

function broadcastToSubscribers(serverId: string): void {
  const players = playerDataCache.get(serverId) ?? [];
  for (const window of subscribers.windows(serverId)) {
    sendToWindow(window, IPC_CHANNELS.PLAYER_DATA_UPDATED, { serverId, players });
  }
}

/** Updates the data of changed files, and sends the new rows to the windows. */
function applySnapshots(serverId: string, changed: Partial<PlayerSnapshots>): void {
  const snapshots = { ...snapshotsOf(serverId), ...changed };
  fileSnapshots.set(serverId, snapshots);
  playerDataCache.set(serverId, playerRows(snapshots, isBedrockServerId(serverId)));
  broadcastToSubscribers(serverId);
}

const banEnds = new Map<string, NodeJS.Timeout>();
/** Shorter than the longest possible timer. Also limits the delay after a sleep of the computer. */
const LONGEST_WAIT_MS = 60 * 60 * 1000;

/** Updates the rows when the next temporary ban ends, because the file then stays the same. */
function watchBanEnd(serverId: string, bans: string): void {
  clearTimeout(banEnds.get(serverId));
  const rows = (readList(bans) ?? []).filter((row) => typeof row === 'object' && row !== null);
  const wait = nextBanEnd(rows) - Date.now();
  if (wait === Number.POSITIVE_INFINITY) return;
  const update = () => void recomputeAndBroadcastPlayerData(serverId);
  banEnds.set(serverId, setTimeout(update, Math.min(wait, LONGEST_WAIT_MS)).unref());
}

function namesIn(serverId: string, list: PlayerList, text: string): PlayerNames | undefined {
  if (list === 'banned') watchBanEnd(serverId, text);
  return readPlayerNames(list, isBedrockServerId(serverId), text);
}

/** Applies a changed file. Returns false if the text is not a list of players. */
export function applyPlayerFile(serverId: string, list: PlayerList, text: string): boolean {
  const names = namesIn(serverId, list, text);
  if (names) applySnapshots(serverId, { [list]: names });
  return names !== undefined;
}

/** Reads all player files of a server again, and sends the rows to the windows. */
export async function recomputeAndBroadcastPlayerData(serverId: string): Promise<void> {
  const folder = (await getServerRecord(serverId).catch(() => undefined))?.serverPath;
  if (!folder) return;
  const isBedrock = isBedrockServerId(serverId);
  const read = await Promise.all(
    PLAYER_LISTS.map(async (list) => {
      const text = await readGameText(join(folder, playerListFile(list, isBedrock))).catch(() => '[]');
      return [list, namesIn(serverId, list, text) ?? snapshotsOf(serverId)[list]];
    }),
  );
  applySnapshots(serverId, Object.fromEntries(read));
}

/** Removes a player, by id or name, before the game has updated its files. */
export function removePlayerFromCache(serverId: string, key: string): void {
  const players = playerDataCache.get(serverId) ?? [];
  const left = players.filter(({ id, name }) => id !== key && name !== key);
  if (left.length === players.length) return;
  playerDataCache.set(serverId, left);
  broadcastToSubscribers(serverId);
}

export function registerPlayerDataSubscriptionHandlers(): void {
  handle(IPC_CHANNELS.SUBSCRIBE_PLAYER_DATA, async ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.add(serverId, window);
    try {
      const server = playerDataCache.has(serverId) ? undefined : await getServerRecord(serverId);
      if (server) await checkServerFolder(server); // the players of a missing folder are unknown
      broadcastToSubscribers(serverId);
      return { success: true };
    } catch (error) {
      return refusalOf(error);
    }
  });
  handle(IPC_CHANNELS.UNSUBSCRIBE_PLAYER_DATA, ({ window }, serverId) => {
    if (!serverId) return { success: false, error: 'Missing serverId' };
    subscribers.remove(serverId, window);
    return { success: true };
  });
}
