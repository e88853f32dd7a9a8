import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { backendClient } from '../../online/backend';

export type Refusal = 'BANNED' | 'NOT_WHITELISTED';

/** Ids at the backend have this form. Servers of this computer alone have others, and nobody there knows them. */
export const isBackendId = (id: string | undefined): id is string =>
  /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id ?? '');

/** A backend that is slow or away keeps nobody from playing: the server itself has its lists, too. */
const PATIENCE_MS = 5000;

/** Why the owner of a server does not let a player join; undefined when nothing speaks against it. */
export async function checkWhitelistAndBanlist(
  serverId: string,
  minecraftId: string,
  signal: AbortSignal,
): Promise<Refusal | undefined> {
  const client = isBackendId(serverId) ? await backendClient() : undefined;
  if (!client) return undefined;
  const patience = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE_MS)]);
  const isListed = (table: string) =>
    client
      .from(table)
      .select('minecraft_id')
      .match({ server_id: serverId, minecraft_id: minecraftId })
      .limit(1)
      .abortSignal(patience);
  try {
    const [banned, server, listed] = await Promise.all([
      isListed('server_banlist'),
      client.from('servers').select('whitelist_enabled').eq('id', serverId).abortSignal(patience),
      isListed('server_whitelist'),
    ]);
    throwIfAborted(signal);
    for (const [what, { error }] of Object.entries({
      banlist: banned,
      'server info': server,
      whitelist: listed,
    })) {
      if (error) console.warn(`[LaunchClient] Error checking ${what}:`, error.message);
    }
    if (banned.data?.length) return 'BANNED';
    const isClosed = server.data?.[0]?.whitelist_enabled === true && listed.data?.length === 0;
    return isClosed ? 'NOT_WHITELISTED' : undefined;
  } catch (error) {
    throwIfAborted(signal);
    console.warn('[LaunchClient] Error checking access:', messageOf(error));
    return undefined;
  }
}
