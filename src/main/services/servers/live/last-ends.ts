import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import type { ServerEnd } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { getServerListSnapshot } from '../list';
import { getCachedServerStatus, setCachedServerStatus } from './live-status';

type Ends = Readonly<Record<string, ServerEnd>>;

/** How each server last ended, for the next run of the application. */
const file = new JsonFile<Ends>(join(application.userDataDir, 'server-ends.json'), {
  parse: (read) =>
    typeof read === 'object' && read !== null && !Array.isArray(read) ? (read as Ends) : undefined,
  initial: () => ({}),
});

/** Tells everybody how a server has ended, and keeps it as long as the server is on the list. */
export async function noteServerEnd(serverId: string, lastEnd: ServerEnd): Promise<void> {
  setCachedServerStatus({ serverId, lastEnd });
  const listed = new Set(getServerListSnapshot().map(({ id }) => id));
  if (!listed.has(serverId)) return;
  await file.update((ends) =>
    Object.fromEntries(Object.entries({ ...ends, [serverId]: lastEnd }).filter(([id]) => listed.has(id))),
  );
}

/** At the start of the application no server runs, and each one still tells how it ended. */
export function initializeAllStatusesOffline(servers: readonly Pick<StoredServer, 'id'>[]): void {
  for (const { id } of servers) setCachedServerStatus({ serverId: id, status: 'offline' });
  recallEnds(servers).catch((error) => console.error('[ServerEnds]', messageOf(error)));
}

async function recallEnds(servers: readonly Pick<StoredServer, 'id'>[]): Promise<void> {
  const ends = await file.read();
  for (const { id } of servers) {
    const lastEnd = ends[id];
    if (lastEnd && !getCachedServerStatus(id)?.lastEnd) setCachedServerStatus({ serverId: id, lastEnd });
  }
}
