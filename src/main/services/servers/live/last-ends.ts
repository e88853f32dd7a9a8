import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import type { ServerEnd } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { getServerListSnapshot } from '../list';
import { getLogCacheForServer, restoreLogCache } from './console-log';
import { getCachedServerStatus, setCachedServerStatus } from './live-status';

/** A file with one value per server. */
const fileOf = <Value>(name: string) =>
  new JsonFile<Readonly<Record<string, Value>>>(join(application.userDataDir, name), {
    parse: (read) =>
      typeof read === 'object' && read !== null && !Array.isArray(read)
        ? (read as Readonly<Record<string, Value>>)
        : undefined,
    initial: () => ({}),
  });

/** How the last run of each server ended. */
const ends = fileOf<ServerEnd>('server-ends.json');
/** The last console lines of crashed servers, which are often missing in the log file. */
const lastConsoleLines = fileOf<readonly string[]>('server-last-words.json');

/** Publishes how a server has ended, and saves it for all listed servers. */
export async function saveServerEnd(serverId: string, lastEnd: ServerEnd): Promise<void> {
  setCachedServerStatus({ serverId, lastEnd });
  const listed = new Set(getServerListSnapshot().map(({ id }) => id));
  if (!listed.has(serverId)) return;
  const withEntry = <Value>(values: Readonly<Record<string, Value>>, value: Value) =>
    Object.fromEntries(Object.entries({ ...values, [serverId]: value }).filter(([id]) => listed.has(id)));
  const lastLines = lastEnd.how === 'stopped' ? [] : getLogCacheForServer(serverId);
  await Promise.all([
    ends.update((stored) => withEntry(stored, lastEnd)),
    lastConsoleLines.update((stored) => withEntry(stored, lastLines)),
  ]);
}

/** Deletes how a server has ended once it runs again, since the application may end without saving a newer end. */
export async function forgetServerEnd(serverId: string): Promise<void> {
  const withoutEntry = <Value>({ [serverId]: _old, ...others }: Readonly<Record<string, Value>>) => others;
  await Promise.all([ends.update(withoutEntry), lastConsoleLines.update(withoutEntry)]);
}

/** Sets all servers offline at the start of the application, and restores how their last runs ended. */
export function initializeAllStatusesOffline(servers: readonly Pick<StoredServer, 'id'>[]): void {
  for (const { id } of servers) setCachedServerStatus({ serverId: id, status: 'offline' });
  restoreServerEnds(servers).catch((error) =>
    console.error('[ServerEnds] The saved ends of servers could not be read:', messageOf(error)),
  );
}

async function restoreServerEnds(servers: readonly Pick<StoredServer, 'id'>[]): Promise<void> {
  const [endsById, lastLinesById] = await Promise.all([ends.read(), lastConsoleLines.read()]);
  for (const { id } of servers) {
    const lastEnd = endsById[id];
    if (!lastEnd || getCachedServerStatus(id)?.lastEnd) continue;
    restoreLogCache(id, lastLinesById[id] ?? []);
    setCachedServerStatus({ serverId: id, lastEnd });
  }
}
