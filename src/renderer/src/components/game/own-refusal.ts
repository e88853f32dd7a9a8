import type { CloudServerRow } from '#shared/types/backend-rows';
import type { ServerRecord } from '#shared/types/server-record';

interface Known {
  readonly userId?: string;
  readonly rows: readonly Pick<CloudServerRow, 'id' | 'owner'>[];
  /** The servers on this computer. */
  readonly servers: readonly Pick<ServerRecord, 'id' | 'supabaseLocalServerId'>[];
}

/** The server on this computer that refused the player. */
export const serverOf = (serverId: string, servers: Known['servers']): Known['servers'][number] | undefined =>
  servers.find(({ id, supabaseLocalServerId }) => [id, supabaseLocalServerId].includes(serverId));

/**
 * Whether the user owns the server that refused them. The backend's row decides; without one, or without an
 * account, a server on this computer counts as the user's own.
 */
export function isOwnServer(serverId: string, { userId, rows, servers }: Known): boolean {
  const row = rows.find(({ id }) => id === serverId);
  if (row && userId) return row.owner === userId;
  return serverOf(serverId, servers) !== undefined;
}
