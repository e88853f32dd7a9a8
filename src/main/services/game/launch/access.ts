import { throwIfAborted, timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { offlineUuid } from '#node/offline-player';
import { isBanInForce } from '#shared/rules/bans';
import type { StoredServer } from '#shared/types/server-record';
import { backendClient } from '../../online/backend';
import { getCurrentSettings } from '../../online/server-rows';
import { askService, getMcConnectionForServerId } from '../../servers/control-service';
import type { LaunchSession } from '../accounts';

export type Refusal = 'BANNED' | 'NOT_WHITELISTED';

/** Whether an id has the backend's format. Servers that exist only on this computer have other ids. */
export const isBackendId = (id: string | undefined): id is string =>
  /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id ?? '');

/** When the backend does not answer in time, the player may join: the server has its own lists. */
const TIMEOUT_MS = 5000;

/** The reason why a player may not join a server; undefined when there is none. */
export async function checkWhitelistAndBanlist(
  serverId: string,
  { uuid, username }: Pick<LaunchSession, 'uuid' | 'username'>,
  signal: AbortSignal,
): Promise<Refusal | undefined> {
  const client = isBackendId(serverId) ? await backendClient() : undefined;
  if (!client) return undefined;
  const timeout = timeLimit(TIMEOUT_MS, signal);
  const offlineId = offlineUuid(username);
  const entriesIn = (table: string) =>
    client
      .from(table)
      .select('minecraft_id')
      .eq('server_id', serverId)
      .in('minecraft_id', [uuid, offlineId])
      .abortSignal(timeout);
  try {
    const [banned, server, listed] = await Promise.all([
      entriesIn('server_banlist'),
      client.from('servers').select('whitelist_enabled,online_mode').eq('id', serverId).abortSignal(timeout),
      entriesIn('server_whitelist'),
    ]);
    throwIfAborted(signal);
    for (const [what, { error }] of Object.entries({
      banlist: banned,
      'server info': server,
      whitelist: listed,
    })) {
      if (error) console.warn(`[LaunchClient] Error checking ${what}:`, error.message);
    }
    const { whitelist_enabled, online_mode } = server.data?.[0] ?? {};
    // In offline mode the server uses ids that are made from player names. Behind a proxy it may still use
    // the real ids.
    const ids = online_mode === false ? [uuid, offlineId] : [uuid];
    const hasPlayer = (entries: typeof listed) =>
      entries.data?.some(({ minecraft_id }) => ids.includes(minecraft_id));
    if (hasPlayer(banned)) return 'BANNED';
    return whitelist_enabled === true && hasPlayer(listed) === false ? 'NOT_WHITELISTED' : undefined;
  } catch (error) {
    throwIfAborted(signal);
    console.warn('[LaunchClient] Error checking access:', messageOf(error));
    return undefined;
  }
}

const isSetTo = (value: unknown, expected: boolean): boolean => String(value) === String(expected);

/**
 * Like `checkWhitelistAndBanlist`, for a server that runs on this computer. The backend gets its lists a
 * moment later.
 */
export async function checkLocalLists(
  { id }: StoredServer,
  { uuid, username }: Pick<LaunchSession, 'uuid' | 'username'>,
): Promise<Refusal | undefined> {
  try {
    const service = await getMcConnectionForServerId(id);
    if (!service) return undefined;
    const [banned, listed, operators] = await Promise.all([
      askService(service, 'GET /players/banned'),
      askService(service, 'GET /players/whitelist'),
      askService(service, 'GET /players/ops'),
    ]);
    const properties = getCurrentSettings(id) ?? {};
    const ids = isSetTo(properties['online-mode'], false) ? [uuid, offlineUuid(username)] : [uuid];
    const hasPlayer = (players: typeof listed.players) =>
      players.some((player) => ids.includes(player.uuid ?? ''));
    if (hasPlayer(banned.players.filter((row) => isBanInForce(row)))) return 'BANNED';
    // The game lets operators in, whether they are on the whitelist or not.
    const isListed = hasPlayer([...listed.players, ...operators.players]);
    return isSetTo(properties['white-list'], true) && !isListed ? 'NOT_WHITELISTED' : undefined;
  } catch (error) {
    console.warn("[LaunchClient] Could not read the server's player lists:", messageOf(error));
    return undefined;
  }
}
