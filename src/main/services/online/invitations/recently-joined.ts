import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import { SerialQueue } from '#node/serial-queue';
import type { CloudServerRow, RecentlyJoinedServer } from '#shared/types/backend-rows';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';
import { cleanRow, fetchSupabaseWithCache, getSupabaseCache, isAskedAsUser } from '../mirror';

type Servers = readonly RecentlyJoinedServer[];

const file = new JsonFile<Servers>(join(application.userDataDir, 'recently-joined-servers.json'), {
  parse: (read) =>
    Array.isArray(read)
      ? read.filter((row) => typeof row?.id === 'string').map((row) => cleanRow('servers', row))
      : undefined,
  initial: () => [],
  space: 2,
});

let list: Servers | undefined;
const changes = new SerialQueue();

async function load(): Promise<Servers> {
  list ??= await file.read().catch((error) => {
    console.warn('[RecentlyJoinedServersStore] The list was not read:', messageOf(error));
    return [];
  });
  return list;
}

/** The servers of others that the user has joined, the latest first. They stay when the user signs out. */
export const getRecentlyJoinedServers = (): Promise<Servers> => changes.run(load);

const change = (by: (servers: Servers) => Servers): Promise<void> =>
  changes.run(async () => {
    const before = await load();
    const servers = by(before);
    if (servers === before) return;
    list = servers;
    sendToRenderer(IPC_CHANNELS.RECENTLY_JOINED_SERVERS_CHANGED, servers);
    await file.write(servers).catch((error) => {
      console.warn('[RecentlyJoinedServersStore] The list was not stored:', messageOf(error));
    });
  });

export const addOrMoveToFront = (server: RecentlyJoinedServer): Promise<void> =>
  change((servers) => [server, ...servers.filter(({ id }) => id !== server.id)]);

export const moveToFront = (serverId: string): Promise<void> =>
  change((servers) => {
    const server = servers.find(({ id }) => id === serverId);
    return !server || server === servers[0]
      ? servers
      : [server, ...servers.filter((other) => other !== server)];
  });

export const removeServer = (serverId: string): Promise<void> =>
  change((servers) => servers.filter(({ id }) => id !== serverId));

/** What is remembered of a server. Its owner's name may not be known at the moment. */
export function recentlyJoined(row: CloudServerRow, ownerName?: string): RecentlyJoinedServer {
  const { id, server_name, owner } = row;
  const owner_username = getSupabaseCache().users.find((user) => user.id === owner)?.username || ownerName;
  return {
    id,
    server_name,
    server_type: row.server_type || null,
    version: row.version || null,
    server_url: row.server_url || null,
    required_mods: row.required_mods ?? [],
    owner,
    ...(owner_username && { owner_username }),
  };
}

/** Reads all servers of the list anew, and drops those that are gone or closed to the user. Never fails. */
export async function refreshRecentlyJoinedServers(): Promise<void> {
  try {
    const asked = new Set((await getRecentlyJoinedServers()).map(({ id }) => id));
    if (!asked.size || !(await isAskedAsUser())) return;
    const filters = [{ column: 'id', operator: 'in', value: [...asked] }] as const;
    const { fetchedEntries } = await fetchSupabaseWithCache({ query: { table: 'servers', filters } });
    // A sign-in that has ended meanwhile is answered with fewer rows.
    if (!(await isAskedAsUser())) return;
    const rows = new Map(fetchedEntries.map((row) => [row.id, row as unknown as CloudServerRow]));
    await change((servers) =>
      servers.flatMap((server) => {
        const row = rows.get(server.id);
        if (row) return recentlyJoined(row, server.owner_username);
        return asked.has(server.id) ? [] : server;
      }),
    );
  } catch (error) {
    console.warn('[RecentlyJoinedServersStore] The servers were not read anew:', messageOf(error));
  }
}
