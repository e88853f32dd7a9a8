import { readPlayerEvent, stripChatTypePrefix } from '#shared/rules/player-lines';
import { onPlayerListUpdate } from './live-status';
import { noteBedrockPlayer } from './player-data';

/** The online players by server, in the order in which they joined. */
const serverOnlinePlayers = new Map<string, Set<string>>();
const serverSessionStartTimes = new Map<string, number>();

export const getOnlinePlayersForServer = (serverId: string): readonly string[] => [
  ...(serverOnlinePlayers.get(serverId) ?? []),
];

/** Does not notify the window, because the caller updates the status of the server. */
export function clearOnlinePlayersForServer(serverId: string): void {
  serverOnlinePlayers.delete(serverId);
}

/** Ignores join and leave lines with an earlier time from now on. */
export function setServerSessionStartTime(serverId: string, time: number): void {
  serverSessionStartTimes.set(serverId, time);
}

export function clearServerSessionStartTime(serverId: string): void {
  serverSessionStartTimes.delete(serverId);
}

/** Replaces the online players by a complete list. */
export function replaceOnlinePlayers(serverId: string, players: readonly string[]): void {
  serverOnlinePlayers.set(serverId, new Set(players));
  onPlayerListUpdate(serverId, players);
}

/** Updates the online players from a console line. */
export function trackPlayers(serverId: string, line: string): void {
  const event = readPlayerEvent(line);
  if (!event || !isFromCurrentSession(serverId, line)) return;
  const players = serverOnlinePlayers.get(serverId) ?? new Set();
  const before = [...players];
  const isMeant = (known: string) => known === event.name || stripChatTypePrefix(known) === event.name;
  if (event.kind === 'left') {
    for (const known of before.filter(isMeant)) players.delete(known);
  } else {
    for (const known of before.filter(isMeant)) if (known !== event.name) players.delete(known);
    players.add(event.name);
    serverOnlinePlayers.set(serverId, players);
    if (event.bedrockId) void noteBedrockPlayer(serverId, event.bedrockId, event.name);
  }
  const after = [...players];
  if (after.join('\n') !== before.join('\n')) onPlayerListUpdate(serverId, after);
}

/** Compares the time in a console line, which has no date and no milliseconds. */
function isFromCurrentSession(serverId: string, line: string): boolean {
  const start = serverSessionStartTimes.get(serverId);
  const [, hours, minutes, seconds] = /\[(\d{2}):(\d{2}):(\d{2})\]/.exec(line) ?? [];
  if (start === undefined || hours === undefined) return true;
  const stamp = new Date().setHours(Number(hours), Number(minutes), Number(seconds), 999);
  return stamp >= start;
}
