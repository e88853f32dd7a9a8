import { backendClient, withSupabaseRetry } from '../../online/backend';
import { getSupabaseCache } from '../../online/mirror';

/** What friends read to find their way into a server. Columns without a value are emptied: an old one would mislead. */
export interface PublishedWays {
  readonly port: string;
  readonly ipv4: string | null;
  readonly LAN_ip: string | null;
  readonly ipv6: string | null;
  readonly ipv6_port: string | null;
  readonly ICE_ufrag: string | null;
  readonly ICE_pwd: string | null;
  readonly ICE_ip: string | null;
  readonly ICE_port: string | null;
}

const TABLE = 'servers_p2p_info';

/** Whether somebody is there who could use these ways. */
export function whyNobodyComes(): 'not-signed-in' | 'no-friends' | undefined {
  const { user, friends } = getSupabaseCache();
  if (!user) return 'not-signed-in';
  return friends.length ? undefined : 'no-friends';
}

export async function publishWays(cloudId: string, ways: PublishedWays, signal: AbortSignal): Promise<void> {
  const client = await backendClient();
  await withSupabaseRetry(
    async () =>
      client
        ?.from(TABLE)
        .upsert({ id: cloudId, ...ways }, { onConflict: 'id' })
        .abortSignal(signal),
    { signal },
  );
}

/** Another member may host the world by now, and have ways of their own in the same row. */
export async function withdrawWays(cloudId: string, published_by: string): Promise<void> {
  const client = await backendClient();
  await withSupabaseRetry(async () => client?.from(TABLE).delete().match({ id: cloudId, published_by }));
}
