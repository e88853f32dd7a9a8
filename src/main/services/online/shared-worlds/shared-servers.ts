import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { SingleFlight } from '#node/single-flight';
import type { Failure } from '#shared/texts/failures';
import type { MultihostServerRow } from '#shared/types/backend-rows';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { getServerListSnapshot, getServerRecord } from '../../servers/list';
import { showWarningInConsole } from '../../servers/live';
import { stopExistingServer } from '../../servers/running';
import { backendClient, withSupabaseRetry } from '../backend';
import { fetchSupabaseWithCache, getSupabaseCache } from '../mirror';
import { resolveInterruptedMerge, sharedFilesOf, WorldNotes } from '../world-files';
import {
  broadcastCloudTransferProgress,
  notifyPlayer,
  resolveCloudTransferServerName,
} from '../world-transfer';
import type { HostedCopy } from './copy-sync';
import { HostedWorld } from './hosted-world';
import { checkWorldName, completeCopy } from './preparation';

/** A server whose world the members of a group host in turns. */
export type SharedServer = StoredServer & {
  readonly serverPath: string;
  readonly supabaseLocalServerId: string;
  readonly supabaseUserId: string;
};

export const isShared = (server: StoredServer | undefined): server is SharedServer =>
  Boolean(server?.serverPath && server.supabaseLocalServerId && server.supabaseUserId);

interface CopyFilter {
  readonly userId?: string;
  readonly cloudServerId?: string;
}

/** The shared servers on this computer, optionally of one user or one world. */
export const sharedServers = ({ userId, cloudServerId }: CopyFilter = {}): readonly SharedServer[] =>
  getServerListSnapshot()
    .filter(isShared)
    .filter(
      ({ supabaseUserId, supabaseLocalServerId }) =>
        supabaseUserId === (userId ?? supabaseUserId) &&
        supabaseLocalServerId === (cloudServerId ?? supabaseLocalServerId),
    );

/** Like `sharedServers`, but throws while the server list cannot be read, because copies would seem missing. */
export async function readSharedServers(filter: CopyFilter): Promise<readonly SharedServer[]> {
  await getServerRecord('');
  return sharedServers(filter);
}

export const worldNotes = new WorldNotes(application.userDataDir);

/** The copy of the shared world in the server's folder. */
export const copyOf = (server: SharedServer): HostedCopy => ({
  serverId: server.id,
  cloudServerId: server.supabaseLocalServerId,
  userId: server.supabaseUserId,
  folder: server.serverPath,
  isSharedFile: sharedFilesOf(server),
  note: worldNotes.of(server.id),
  isOwner: () => isOwnerOf(server.supabaseLocalServerId),
  complete: (signal) => completeCopy(copyOf(server), signal),
  checkWorldName: (choice) => checkWorldName(copyOf(server), choice),
});

export const worldRow = (cloudServerId: string): MultihostServerRow | undefined =>
  getSupabaseCache().multihost_servers.find(({ id }) => id === cloudServerId);

export const readWorldRow = (cloudServerId: string): Promise<unknown> =>
  fetchSupabaseWithCache({
    query: {
      table: 'multihost_servers',
      filters: [{ column: 'id', operator: 'eq', value: cloudServerId }],
    },
  });

/** Uploads are on unless the setting is explicitly false. */
export const uploadsWhileHosting = (cloudServerId: string): boolean =>
  worldRow(cloudServerId)?.auto_upload_while_hosting !== false;
const uploadsOnStop = (cloudServerId: string): boolean =>
  worldRow(cloudServerId)?.auto_upload_on_stop !== false;

export async function isOwnerOf(cloudServerId: string): Promise<boolean> {
  const { user, multihost_server_users: members } = getSupabaseCache();
  const membership = members.find(
    ({ server_id, user_id }) => server_id === cloudServerId && user_id === user?.id,
  );
  if (membership) return membership.is_owner;
  const client = await backendClient();
  const userId = (await client?.auth.getSession())?.data.session?.user.id;
  if (!client || !userId) return false;
  const { data } = await withSupabaseRetry(() =>
    client.from('servers').select('id').match({ id: cloudServerId, owner: userId }).maybeSingle(),
  );
  return data !== null;
}

/** Returns true when the server's world certainly belongs to another member. */
export const hostsForOthers = async (server: StoredServer): Promise<boolean> =>
  isShared(server) && !(await isOwnerOf(server.supabaseLocalServerId).catch(() => true));

/** Tells the user why other members must wait for this server's world. `why` is undefined when the wait is over. */
export async function notifyWait(serverId: string, why?: Failure): Promise<void> {
  const server = await getServerRecord(serverId);
  if (!isShared(server)) return;
  // The window shows the end of the wait at once: after an outage, live changes of the row may arrive late.
  if (!why) await readWorldRow(server.supabaseLocalServerId).catch(() => {});
  else await notifyPlayer(copyOf(server), { direction: 'upload', phase: 'failed' }, [why]);
}

/** The pause before the announcement. A restarting server runs again by then, and needs no upload. */
const RESTART_MS = 700;

/** Announces the last upload, so that the user does not shut down the computer before it has finished. */
function announceLastUpload(serverId: string): () => void {
  let isOver = false;
  let end = () => {};
  const tell = async () => {
    await abortableSleep(RESTART_MS);
    const server = await getServerRecord(serverId);
    if (!isShared(server) || !(await hostedWorldOf(serverId).isLastUploadDue())) return;
    const event = {
      direction: 'upload',
      supabaseServerId: server.supabaseLocalServerId,
      localServerId: serverId,
      serverName: await resolveCloudTransferServerName(server.supabaseLocalServerId, serverId),
      done: 0,
      total: 0,
    } as const;
    if (isOver) return;
    broadcastCloudTransferProgress({ ...event, phase: 'starting' });
    end = () => broadcastCloudTransferProgress({ ...event, phase: 'cancelled' });
  };
  tell().catch((error) =>
    console.warn('[Shared worlds] The last upload could not be announced:', messageOf(error)),
  );
  return () => {
    isOver = true;
    end();
    end = () => {};
  };
}

const worlds = new Map<string, HostedWorld>();
/** Several events can report a lost host role at once, but the game is stopped only once. */
const gameStops = new SingleFlight<string, unknown>();

/** Returns the `HostedWorld` of a server, by the id of its record. */
export function hostedWorldOf(serverId: string): HostedWorld {
  const hostedWorld = worlds.get(serverId);
  if (hostedWorld) return hostedWorld;
  const world = new HostedWorld({
    find: async () => {
      const server = await getServerRecord(serverId);
      return isShared(server) ? copyOf(server) : undefined;
    },
    sendsAtEnd: uploadsOnStop,
    stopGame: () =>
      gameStops.run(serverId, () => {
        showWarningInConsole(serverId, new FailureError('hostedElsewhere').failure);
        return stopExistingServer(serverId, { withoutTasks: true });
      }),
    onWait: (why) => notifyWait(serverId, why),
    onLastUploadDue: () => announceLastUpload(serverId),
  });
  worlds.set(serverId, world);
  return world;
}

export const hostedWorlds = (): readonly HostedWorld[] => [...worlds.values()];

/** Deletes the local notes about a world that is no longer shared. */
export async function forgetWorld({ id: serverId, serverPath }: StoredServer): Promise<void> {
  await worlds.get(serverId)?.pauseRetries();
  worlds.delete(serverId);
  if (serverPath) await resolveInterruptedMerge(serverPath, worldNotes.of(serverId));
  await worldNotes.forget(serverId);
}
