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
import { settleMerge, sharedFilesOf, WorldNotes } from '../world-files';
import {
  broadcastCloudTransferProgress,
  resolveCloudTransferServerName,
  tellPlayer,
} from '../world-transfer';
import type { HostedCopy } from './copy-sync';
import { HostedWorld } from './hosted-world';
import { isFirstDue } from './lost-world';
import { completeCopy } from './preparation';

/** A server whose world a group hosts in turns. */
export type SharedServer = StoredServer & {
  readonly serverPath: string;
  readonly supabaseLocalServerId: string;
  readonly supabaseUserId: string;
};

export const isShared = (server: StoredServer | undefined): server is SharedServer =>
  Boolean(server?.serverPath && server.supabaseLocalServerId && server.supabaseUserId);

/** The shared servers of this computer; of one user, or of one world, where that is asked for. */
export const sharedServers = ({
  userId,
  cloudServerId,
}: {
  readonly userId?: string;
  readonly cloudServerId?: string;
} = {}): readonly SharedServer[] =>
  getServerListSnapshot()
    .filter(isShared)
    .filter(
      ({ supabaseUserId, supabaseLocalServerId }) =>
        supabaseUserId === (userId ?? supabaseUserId) &&
        supabaseLocalServerId === (cloudServerId ?? supabaseLocalServerId),
    );

export const worldNotes = new WorldNotes(application.userDataDir);

export const copyOf = (server: SharedServer): HostedCopy => ({
  serverId: server.id,
  cloudServerId: server.supabaseLocalServerId,
  userId: server.supabaseUserId,
  folder: server.serverPath,
  isShared: sharedFilesOf(server),
  note: worldNotes.of(server.id),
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

/** Uploads are switched off by a clear "no" alone. */
export const uploadsWhileHosting = (cloudServerId: string): boolean =>
  worldRow(cloudServerId)?.auto_upload_while_hosting !== false;
const uploadsOnStop = (cloudServerId: string): boolean =>
  worldRow(cloudServerId)?.auto_upload_on_stop !== false;

export async function isOwnerOf(cloudServerId: string): Promise<boolean> {
  const { user, multihost_server_users: members } = getSupabaseCache();
  const known = members.find(({ server_id, user_id }) => server_id === cloudServerId && user_id === user?.id);
  if (known) return known.is_owner;
  const client = await backendClient();
  const userId = (await client?.auth.getSession())?.data.session?.user.id;
  if (!client || !userId) return false;
  const { data } = await withSupabaseRetry(() =>
    client.from('servers').select('id').match({ id: cloudServerId, owner: userId }).maybeSingle(),
  );
  return data !== null;
}

/** Whether a server of this computer is the copy of a world that certainly belongs to another member of the group. */
export const hostsForOthers = async (server: StoredServer): Promise<boolean> =>
  isShared(server) && !(await isOwnerOf(server.supabaseLocalServerId).catch(() => true));

/** `why`: what a world waits for. Without it the waiting is over. */
async function tellWait(serverId: string, why?: Failure): Promise<void> {
  const server = await getServerRecord(serverId);
  if (!isShared(server)) return;
  // Live changes may take longer to come back than the connection.
  if (!why) await readWorldRow(server.supabaseLocalServerId).catch(() => {});
  else await tellPlayer(copyOf(server), { direction: 'upload', phase: 'failed' }, [why]);
}

/** Whether the end of a game is followed by an upload. */
export async function isLastUploadDue(copy: HostedCopy): Promise<boolean> {
  const noted = await copy.note.read();
  return isFirstDue(noted) || (noted.role === 'ready' && uploadsOnStop(copy.cloudServerId));
}

/** A server that restarts is back by then, and nothing is sent. */
const RESTART_MS = 700;

/** Whoever switches the computer off now would take the evening along. */
function tellLastUpload(serverId: string): () => void {
  let isOver = false;
  let end = () => {};
  const tell = async () => {
    await abortableSleep(RESTART_MS);
    const server = await getServerRecord(serverId);
    if (!isShared(server) || !(await isLastUploadDue(copyOf(server)))) return;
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
    console.warn('[Shared worlds] The last upload is not announced:', messageOf(error)),
  );
  return () => {
    isOver = true;
    end();
    end = () => {};
  };
}

const worlds = new Map<string, HostedWorld>();
/** Games that end because somebody else has the world, which may be heard from several sides. */
const endings = new SingleFlight<string, unknown>();

/** Who looks after the world of a server, by the id of its record. */
export function hostedWorldOf(serverId: string): HostedWorld {
  const known = worlds.get(serverId);
  if (known) return known;
  const world = new HostedWorld({
    find: async () => {
      const server = await getServerRecord(serverId);
      return isShared(server) ? copyOf(server) : undefined;
    },
    isOwner: isOwnerOf,
    sendsAtEnd: uploadsOnStop,
    stopGame: () =>
      endings.run(serverId, () => {
        showWarningInConsole(serverId, new FailureError('hostedElsewhere').failure);
        return stopExistingServer(serverId, { withoutTasks: true });
      }),
    complete: completeCopy,
    onWait: (why) => tellWait(serverId, why),
    onPause: () => tellLastUpload(serverId),
  });
  worlds.set(serverId, world);
  return world;
}

export const hostedWorlds = (): readonly HostedWorld[] => [...worlds.values()];

/** Its server is shared no longer. What is kept of the copy belongs to a link that is gone. */
export async function forgetWorld({ id: serverId, serverPath }: StoredServer): Promise<void> {
  await worlds.get(serverId)?.rest();
  worlds.delete(serverId);
  if (serverPath) await settleMerge(serverPath, worldNotes.of(serverId));
  await worldNotes.forget(serverId);
}
