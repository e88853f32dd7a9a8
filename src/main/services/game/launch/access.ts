import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { offlineUuid } from '#node/offline-player';
import type { StoredServer } from '#shared/types/server-record';
import { backendClient } from '../../online/backend';
import { askService, getMcConnectionForServerId } from '../../servers/control-service';
import { getCachedServerProperties } from '../../servers/properties';
import type { LaunchSession } from '../accounts';

export type Refusal = 'BANNED' | 'NOT_WHITELISTED';

/** Ids at the backend have this form. Servers of this computer alone have others, and nobody there knows them. */
export const isBackendId = (id: string | undefined): id is string =>
  /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id ?? '');

/** A backend that is slow or away keeps nobody from playing: the server itself has its lists, too. */
const PATIENCE_MS = 5000;

/** Why the owner of a server does not let a player join; undefined when nothing speaks against it. */
export async function checkWhitelistAndBanlist(
  serverId: string,
  { uuid, username }: Pick<LaunchSession, 'uuid' | 'username'>,
  signal: AbortSignal,
): Promise<Refusal | undefined> {
  const client = isBackendId(serverId) ? await backendClient() : undefined;
  if (!client) return undefined;
  const patience = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE_MS)]);
  const offlineId = offlineUuid(username);
  const entriesIn = (table: string) =>
    client
      .from(table)
      .select('minecraft_id')
      .eq('server_id', serverId)
      .in('minecraft_id', [uuid, offlineId])
      .abortSignal(patience);
  try {
    const [banned, server, listed] = await Promise.all([
      entriesIn('server_banlist'),
      client.from('servers').select('whitelist_enabled,online_mode').eq('id', serverId).abortSignal(patience),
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
    // Without a look at their accounts, the server knows its players by ids made of their names. One behind a proxy may
    // still be told their real ones.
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

const isSaid = (value: unknown, said: boolean): boolean => String(value) === String(said);

/** The same for a server that runs on this computer. The backend hears of its lists a moment later. */
export async function checkListsHere(
  { id }: StoredServer,
  { uuid, username }: Pick<LaunchSession, 'uuid' | 'username'>,
): Promise<Refusal | undefined> {
  try {
    const service = await getMcConnectionForServerId(id);
    if (!service) return undefined;
    const [banned, listed] = await Promise.all([
      askService(service, 'GET /players/banned'),
      askService(service, 'GET /players/whitelist'),
    ]);
    const properties = getCachedServerProperties(id) ?? {};
    const ids = isSaid(properties['online-mode'], false) ? [uuid, offlineUuid(username)] : [uuid];
    const hasPlayer = ({ players }: typeof listed) =>
      players.some((player) => ids.includes(player.uuid ?? ''));
    if (hasPlayer(banned)) return 'BANNED';
    return isSaid(properties['white-list'], true) && !hasPlayer(listed) ? 'NOT_WHITELISTED' : undefined;
  } catch (error) {
    console.warn('[LaunchClient] The lists of the server were not read:', messageOf(error));
    return undefined;
  }
}
