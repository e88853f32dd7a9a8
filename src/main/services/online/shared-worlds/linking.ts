import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { readGameText } from '#node/game-text';
import { reliableRetry } from '#node/retry';
import { SingleFlight } from '#node/single-flight';
import { editionOf } from '#shared/rules/server-kinds';
import type { StoredServer } from '#shared/types/server-record';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { askWebApi, backendClient, withSupabaseRetry } from '../backend';
import { fetchSupabaseWithCache, getSupabaseCache, isMirrorUserSignedIn, updateTableCache } from '../mirror';
import { publishServers } from '../server-rows';
import {
  encodePrepareMetadataFromLocalServer,
  fileOf,
  SERVER_CONFIG_FILES,
  shareableText,
} from '../shared-settings';
import { checkTimesAreKept, MULTIHOST_NEVER_UPLOADED_SENTINEL } from '../world-files';
import { fetchCloudVersion, httpErrorIn } from '../world-transfer';
import { endWithCopy } from './end-with-copy';
import { endWithoutCopy } from './end-without-copy';
import { startFirstUpload } from './hosting';
import { leaveGroup } from './leaving';
import { setUpCopy } from './preparation';
import { stopAutoCloudBackup } from './regular-uploads';
import { releaseRole, type WorldMember } from './role-requests';
import {
  copyOf,
  forgetWorld,
  hostedWorldOf,
  isOwnerOf,
  isShared,
  readSharedServers,
  type SharedServer,
  sharedServers,
  worldNotes,
} from './shared-servers';

const WORLDS = 'multihost_servers';

async function signedIn() {
  const client = await backendClient();
  const userId = (await client?.auth.getSession())?.data.session?.user.id;
  if (!client || !userId) throw new FailureError('cloudNeedsSignIn');
  return { client, userId };
}

/**
 * The settings files (null for a missing one) and the online players, as the backend expects them when a world is
 * shared.
 */
async function settingsOf({ id, serverPath = '', serverType }: StoredServer) {
  const keys = Object.keys(SERVER_CONFIG_FILES) as (keyof typeof SERVER_CONFIG_FILES)[];
  const entries = keys.map(async (key) => {
    const text = await readGameText(join(serverPath, fileOf(key, editionOf(serverType) === 'bedrock'))).catch(
      () => '',
    );
    const name = key.replace(/\.json$/, '').replace(/\W/g, '_');
    return [`p_${name}_json`, shareableText(key, text, serverType) ?? null] as const;
  });
  const { onlinePlayers = [] } = getCachedServerStatus(id) ?? {};
  return { ...Object.fromEntries(await Promise.all(entries)), p_online_players_json: onlinePlayers };
}

/** Returns true when the server's row is deleted or belongs to another user. False when the answer is uncertain. */
async function isRowLost(cloudServerId: string): Promise<boolean> {
  const { client, userId } = await signedIn();
  const isCertain = await isMirrorUserSignedIn();
  const { data } = await withSupabaseRetry(() =>
    client.from('servers').select('id').match({ id: cloudServerId, owner: userId }).maybeSingle(),
  );
  return !data && isCertain && (await isMirrorUserSignedIn());
}

async function cloudIdOf(
  serverId: string,
): Promise<{ readonly server: StoredServer; readonly cloudServerId: string }> {
  for (const isLast of [false, true]) {
    const server = await getServerRecord(serverId);
    if (!server) throw new FailureError('serverNotFound', { serverId });
    if (server.multihostSetupPending && !isShared(server)) throw new FailureError('sharedNeverFetched');
    const { supabaseLocalServerId: cloudServerId } = server;
    if (cloudServerId && (isShared(server) || !(await isRowLost(cloudServerId)))) {
      return { server, cloudServerId };
    }
    // A server that the user kept after leaving a group needs a row of its own.
    if (cloudServerId) await updateServerInList(serverId, { supabaseLocalServerId: undefined });
    if (!isLast) await publishServers(); // creates the row
  }
  throw new FailureError('notLinkedYet');
}

async function isWorldThere(cloudServerId: string): Promise<boolean> {
  const { client } = await signedIn();
  const read = () => client.from(WORLDS).select('id').eq('id', cloudServerId).maybeSingle();
  return (await withSupabaseRetry(read)).data !== null;
}

const isOwnWorld = async (cloudServerId: string): Promise<boolean> =>
  (await isWorldThere(cloudServerId)) && isOwnerOf(cloudServerId);

/** Shares the world of a server with a group. Calling this again completes an interrupted attempt. */
export async function linkServer(serverId: string): Promise<string> {
  const { client, userId } = await signedIn();
  const { server, cloudServerId } = await cloudIdOf(serverId);
  const other = sharedServers({ userId, cloudServerId }).find(({ id }) => id !== serverId);
  if (other) throw new FailureError('sharedCopyHere', { server: other.name });
  await checkTimesAreKept(server.serverPath ?? '');
  // The host role is claimed later, so that the backend also learns which computer has it.
  const payload = { p_server_id: cloudServerId, p_is_host: false, ...(await settingsOf(server)) };
  // Despite its name, this is the production procedure.
  await withSupabaseRetry(() => client.rpc('create_multihost_server_transaction_dev', payload)).catch(
    async (cause) => {
      // The backend may have shared the world although its answer was lost.
      if (await isOwnWorld(cloudServerId).catch(() => false)) return;
      throw new FailureError('linkRefused', { detail: messageOf(cause) }, { cause });
    },
  );
  if (!isShared(server)) await forgetWorld(server);
  if (!server.multihostSetupPending) {
    // Noted before anything else, so that the next start of the application uploads the world after a crash.
    await worldNotes.of(serverId).update((stored) => ({
      ...stored,
      isFirst: stored.version === undefined ? true : undefined,
    }));
  }
  await updateServerInList(serverId, {
    supabaseUserId: userId,
    lastUploaded: MULTIHOST_NEVER_UPLOADED_SENTINEL,
    account_locked: true,
  });
  const metadata = encodePrepareMetadataFromLocalServer(await getServerRecord(serverId));
  await withSupabaseRetry(() => client.from(WORLDS).update({ metadata }).eq('id', cloudServerId)).catch(
    (error) => console.warn('[LINK_SERVER_FULL] The metadata was not saved yet:', messageOf(error)),
  );
  await readWorld(cloudServerId).catch((error) =>
    console.warn('[LINK_SERVER_FULL] The new rows were not loaded:', messageOf(error)),
  );
  void startFirstUpload(serverId).catch((error) =>
    console.error('[LINK_SERVER_FULL] The first upload did not start:', messageOf(error)),
  );
  return cloudServerId;
}

/** Loads the rows of a newly shared world into the mirror. */
async function readWorld(cloudServerId: string): Promise<void> {
  const rowsOf = (table: string, column: string) =>
    fetchSupabaseWithCache({
      query: { table, filters: [{ column, operator: 'eq', value: cloudServerId }] },
    });
  await Promise.all([rowsOf(WORLDS, 'id'), rowsOf('multihost_server_users', 'server_id')]);
}

const unlinkings = new SingleFlight<string, void>();

/**
 * Ends sharing: for all members if the owner calls this, otherwise only for this member. Concurrent calls run once.
 */
export const unlinkServer = (cloudServerId: string): Promise<void> =>
  unlinkings.run(cloudServerId, () => unlink(cloudServerId));

/** Ends sharing for all members, even if the owner has no copy on this computer. */
export const endSharing = (cloudServerId: string): Promise<void> =>
  unlinkings.run(cloudServerId, () => unlink(cloudServerId, { isGivenUp: true }));

async function unlink(cloudServerId: string, { isGivenUp = false } = {}): Promise<void> {
  const { userId } = await signedIn();
  const isOwner = await isOwnerOf(cloudServerId);
  // A copy of another account on this computer is unlinked when that account signs in.
  const servers = await readSharedServers({ cloudServerId, userId });
  const forgetLink = async () => {
    for (const { id } of servers) {
      stopAutoCloudBackup(id);
      const link = { supabaseUserId: undefined, lastUploaded: undefined, account_locked: false };
      // The row belongs to the owner, so the copy that a member keeps gets a new one.
      await updateServerInList(id, isOwner ? link : { ...link, supabaseLocalServerId: undefined });
    }
  };
  if (isOwner) {
    const end = async (confirm: () => Promise<void>) => {
      await deleteWorld(cloudServerId, confirm);
      await forgetLink();
    };
    await disband({ cloudServerId, userId }, servers[0], end, isGivenUp);
  } else {
    await leaveGroup(userId, cloudServerId);
    for (const server of servers) {
      await hostedWorldOf(server.id).pauseRetries();
      await releaseRole(copyOf(server)); // before the link is deleted: a repeated attempt finds the role through it
    }
  }
  await forgetLink(); // again for an owner, whose earlier attempt may have deleted the world already
  for (const server of servers) await forgetWorld(server);
  if (!isOwner) return;
  const { backups, multihost_server_users: members } = getSupabaseCache();
  const isOf = ({ server_id }: { readonly server_id: string }) => server_id === cloudServerId;
  updateTableCache(WORLDS, 'DELETE', { old: { id: cloudServerId } });
  for (const entry of backups.filter(isOf)) updateTableCache('backups', 'DELETE', { old: { ...entry } });
  for (const member of members.filter(isOf)) {
    updateTableCache('multihost_server_users', 'DELETE', { old: { ...member } });
  }
}

/** `isGivenUp`: the owner accepts that the only copy of the world may be deleted. */
async function disband(
  world: WorldMember,
  server: SharedServer | undefined,
  end: (confirm: () => Promise<void>) => Promise<void>,
  isGivenUp: boolean,
): Promise<void> {
  const { cloudServerId } = world;
  try {
    if (server) {
      const setUp = server.multihostSetupPending ? setUpCopy() : undefined;
      return await endWithCopy(hostedWorldOf(server.id), end, setUp);
    }
    if (!isGivenUp && (await fetchCloudVersion(cloudServerId)) !== undefined) {
      throw new FailureError('sharedNotHere');
    }
    await endWithoutCopy(world, end);
  } catch (error) {
    // An earlier attempt may have ended the group already.
    const isGone = ['notSharedWithYou', 'sharedServerNotFound'].includes(knownFailureOf(error)?.code ?? '');
    if (!isGone || (await isWorldThere(cloudServerId))) throw error;
  }
}

/** The backend needs minutes to delete a world with many versions. */
const DELETION_MS = 5 * 60_000;

/** Returns true when the web API did not answer: it may still carry out the request. */
const isUnanswered = (error: unknown): boolean =>
  [0, 408, 502, 504].includes(httpErrorIn(error)?.status ?? 0);

/**
 * Succeeds if the world is already deleted, since the answer to an earlier attempt may be lost. `confirm` runs before
 * each further attempt.
 */
async function deleteWorld(cloudServerId: string, confirm: () => Promise<void>): Promise<void> {
  const request = {
    method: 'DELETE',
    query: { server_id: cloudServerId },
    what: 'CLOUD_DELETE_SERVER',
    timeoutMs: DELETION_MS,
  };
  let attempts = 0;
  let mayStillHappen = false;
  const attempt = async () => {
    if (attempts++ > 0) await confirm();
    await askWebApi('/api/cloud/delete-server', request).catch((error) => {
      mayStillHappen ||= isUnanswered(error);
      throw error;
    });
  };
  try {
    await reliableRetry(attempt, { maxRetries: 2 });
  } catch (cause) {
    if (!(await isWorldThere(cloudServerId).catch(() => true))) return;
    throw mayStillHappen ? new FailureError('unlinkUnanswered', {}, { cause }) : cause;
  }
}

interface UploadSettings {
  readonly cloudServerId: string;
  readonly auto_upload_while_hosting: boolean;
  readonly auto_upload_on_stop: boolean;
}

export async function changeUploadSettings({
  cloudServerId,
  auto_upload_while_hosting,
  auto_upload_on_stop,
}: UploadSettings): Promise<void> {
  const { client } = await signedIn();
  const settings = {
    auto_upload_while_hosting: Boolean(auto_upload_while_hosting),
    auto_upload_on_stop: Boolean(auto_upload_on_stop),
  };
  const { data } = await withSupabaseRetry(() =>
    client.from(WORLDS).update(settings).eq('id', cloudServerId).select().maybeSingle(),
  );
  if (!data) throw new FailureError('uploadSettingsForbidden');
  updateTableCache(WORLDS, 'UPDATE', { new: data });
}
