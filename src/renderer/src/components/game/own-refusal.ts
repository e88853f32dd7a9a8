import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ServerRecord } from '#shared/types/server-record';

interface Known {
  readonly userId?: string;
  readonly rows: readonly Pick<CloudServerRow, 'id' | 'owner'>[];
  /** Of this computer. */
  readonly servers: readonly Pick<ServerRecord, 'id' | 'supabaseLocalServerId'>[];
}

/** The server of this computer that a refusal is about. */
export const serverOf = (serverId: string, servers: Known['servers']): Known['servers'][number] | undefined =>
  servers.find(({ id, supabaseLocalServerId }) => [id, supabaseLocalServerId].includes(serverId));

/**
 * Whether the user owns a server that does not let them in. The backend knows best; while it does not say, or nobody is
 * signed in, a server of this computer is the user's own.
 */
export function isOwnServer(serverId: string, { userId, rows, servers }: Known): boolean {
  const row = rows.find(({ id }) => id === serverId);
  if (row && userId) return row.owner === userId;
  return serverOf(serverId, servers) !== undefined;
}
