import { backendClient, withSupabaseRetry } from '../../online/backend';
import { getSupabaseCache } from '../../online/mirror';

/**
 * The row with the addresses that friends connect to. Missing values are stored as null, so that no old
 * address stays.
 */
export interface PublishedAddresses {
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

/** The reason why no friend can join, if there is one. */
export function whyNoFriendCanJoin(): 'not-signed-in' | 'no-friends' | undefined {
  const { user, friends } = getSupabaseCache();
  if (!user) return 'not-signed-in';
  return friends.length ? undefined : 'no-friends';
}

export async function publishAddresses(
  cloudServerId: string,
  publishedAddresses: PublishedAddresses,
  signal: AbortSignal,
): Promise<void> {
  const client = await backendClient();
  await withSupabaseRetry(
    async () =>
      client
        ?.from(TABLE)
        .upsert({ id: cloudServerId, ...publishedAddresses }, { onConflict: 'id' })
        .abortSignal(signal),
    { signal },
  );
}

/**
 * Deletes the row only if this user wrote it, because another member may host the world now and have
 * published addresses.
 */
export async function withdrawAddresses(cloudServerId: string, published_by: string): Promise<void> {
  const client = await backendClient();
  await withSupabaseRetry(async () =>
    client?.from(TABLE).delete().match({ id: cloudServerId, published_by }),
  );
}
