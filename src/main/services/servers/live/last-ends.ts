import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import type { ServerEnd } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { getServerListSnapshot } from '../list';
import { getLogCacheForServer, recallLogCache } from './console-log';
import { getCachedServerStatus, setCachedServerStatus } from './live-status';

/** One value for each server, kept for the next run of the application. */
const fileOf = <Value>(name: string) =>
  new JsonFile<Readonly<Record<string, Value>>>(join(application.userDataDir, name), {
    parse: (read) =>
      typeof read === 'object' && read !== null && !Array.isArray(read)
        ? (read as Readonly<Record<string, Value>>)
        : undefined,
    initial: () => ({}),
  });

/** How each server last ended. */
const ends = fileOf<ServerEnd>('server-ends.json');
/** The last words of those that did not end in order: what a game says as it crashes stands in no log. */
const lastWords = fileOf<readonly string[]>('server-last-words.json');

/** Tells everybody how a server has ended, and keeps it as long as the server is on the list. */
export async function noteServerEnd(serverId: string, lastEnd: ServerEnd): Promise<void> {
  setCachedServerStatus({ serverId, lastEnd });
  const listed = new Set(getServerListSnapshot().map(({ id }) => id));
  if (!listed.has(serverId)) return;
  const withIt = <Value>(values: Readonly<Record<string, Value>>, value: Value) =>
    Object.fromEntries(Object.entries({ ...values, [serverId]: value }).filter(([id]) => listed.has(id)));
  const words = lastEnd.how === 'stopped' ? [] : getLogCacheForServer(serverId);
  await Promise.all([
    ends.update((stored) => withIt(stored, lastEnd)),
    lastWords.update((stored) => withIt(stored, words)),
  ]);
}

/** At the start of the application no server runs, and each one still tells how it ended. */
export function initializeAllStatusesOffline(servers: readonly Pick<StoredServer, 'id'>[]): void {
  for (const { id } of servers) setCachedServerStatus({ serverId: id, status: 'offline' });
  recallEnds(servers).catch((error) => console.error('[ServerEnds]', messageOf(error)));
}

async function recallEnds(servers: readonly Pick<StoredServer, 'id'>[]): Promise<void> {
  const [endOf, wordsOf] = await Promise.all([ends.read(), lastWords.read()]);
  for (const { id } of servers) {
    const lastEnd = endOf[id];
    if (!lastEnd || getCachedServerStatus(id)?.lastEnd) continue;
    recallLogCache(id, wordsOf[id] ?? []);
    setCachedServerStatus({ serverId: id, lastEnd });
  }
}
