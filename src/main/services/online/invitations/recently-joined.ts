/*
 * Keeps the list of joined servers in memory, with a copy in a file in the user data folder. Reads
 * and changes go through one queue, so each change starts from the result of the one before. A
 * change is sent to the window first and then stored. A refresh compares the list with the rows
 * that the backend still shows to the user.
 */
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import { SerialQueue } from '#node/serial-queue';
import type { CloudServerRow, RecentlyJoinedServer } from '#shared/types/backend-rows';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';
import { cleanRow, fetchSupabaseWithCache, getSupabaseCache, isMirrorUserSignedIn } from '../mirror';

type Servers = readonly RecentlyJoinedServer[];

const file = new JsonFile<Servers>(join(application.userDataDir, 'recently-joined-servers.json'), {
  // Entries without a text id are dropped one by one, while content that is not an array is
  // rejected as a whole.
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
  // The file is read once, and later calls return the list in memory. If reading fails, the list
  // starts empty.
  list ??= await file.read().catch((error) => {
    console.warn('[RecentlyJoinedServersStore] Could not read the list:', messageOf(error));
    return [];
  });
  return list;
}

/** The servers of other users that the user has joined, latest first. The list stays after a sign-out. */
export const getRecentlyJoinedServers = (): Promise<Servers> => changes.run(load);

const updateList = (by: (servers: Servers) => Servers): Promise<void> =>
  changes.run(async () => {
    // Calls `load` directly, because `getRecentlyJoinedServers` would wait in the queue behind
    // this very task.
    const before = await load();
    const servers = by(before);
    // Compares the arrays themselves, not their contents. A callback that changes nothing has to
    // return the array it was given, or the window gets an event and the file is written.
    if (servers === before) return;
    list = servers;
    sendToRenderer(IPC_CHANNELS.RECENTLY_JOINED_SERVERS_CHANGED, servers);
    await file.write(servers).catch((error) => {
      console.warn('[RecentlyJoinedServersStore] Could not store the list:', messageOf(error));
    });
  });

export const addOrMoveToFront = (server: RecentlyJoinedServer): Promise<void> =>
  updateList((servers) => [server, ...servers.filter(({ id }) => id !== server.id)]);

export const moveToFront = (serverId: string): Promise<void> =>
  updateList((servers) => {
    const server = servers.find(({ id }) => id === serverId);
    return !server || server === servers[0]
      ? servers
      : [server, ...servers.filter((other) => other !== server)];
  });

export const removeFromRecentlyJoined = (serverId: string): Promise<void> =>
  updateList((servers) => servers.filter(({ id }) => id !== serverId));

/** The stored details of a server. `ownerName` is used if the owner's profile is not loaded. */
export function toRecentlyJoined(row: CloudServerRow, ownerName?: string): RecentlyJoinedServer {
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

/** Refreshes all servers in the list, and removes those that the user can no longer see. Never fails. */
export async function refreshRecentlyJoinedServers(): Promise<void> {
  try {
    const asked = new Set((await getRecentlyJoinedServers()).map(({ id }) => id));
    if (!asked.size || !(await isMirrorUserSignedIn())) return;
    const filters = [{ column: 'id', operator: 'in', value: [...asked] }] as const;
    const { fetchedEntries } = await fetchSupabaseWithCache({ query: { table: 'servers', filters } });
    // If the session has ended meanwhile, rows are missing in the answer.
    if (!(await isMirrorUserSignedIn())) return;
    const rows = new Map(fetchedEntries.map((row) => [row.id, row as unknown as CloudServerRow]));
    // The request took time, so the result is applied to the list as it is now. If A and B were
    // asked for, only A came back and C was joined meanwhile, then A is updated, B is removed and
    // C stays.
    await updateList((servers) =>
      servers.flatMap((server) => {
        const row = rows.get(server.id);
        if (row) return toRecentlyJoined(row, server.owner_username);
        return asked.has(server.id) ? [] : server;
      }),
    );
  } catch (error) {
    console.warn('[RecentlyJoinedServersStore] Could not refresh the servers:', messageOf(error));
  }
}
