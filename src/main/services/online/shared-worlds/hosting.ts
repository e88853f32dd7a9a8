import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import { type Stage, stageOf } from '#shared/texts/stages';
import type { StoredServer } from '#shared/types/server-record';
import { checkFolderNotLocked, getServerListSnapshot, getServerRecord } from '../../servers/list';
import { getCachedServerStatus, showWarningInConsole } from '../../servers/live';
import { isServerActive, type Run, reportStage, stopExistingServer } from '../../servers/running';
import type { Account } from '../account';
import { onReachChange } from '../backend';
import { onRowChange } from '../mirror';
import { leaveWithoutNotice } from '../shared-settings';
import { removeForeignTunnelKeys, resolveInterruptedMerge } from '../world-files';
import { isFirstUploadDue } from './lost-world';
import { prepareAlone, setUpCopy } from './preparation';
import { notifySafetyCopy } from './restore';
import { isHeldHere, releaseRole } from './role';
import { watchRole } from './role-watch';
import {
  copyOf,
  forgetWorld,
  hostedWorldOf,
  hostedWorlds,
  hostsForOthers,
  isShared,
  type SharedServer,
  sharedServers,
  uploadsWhileHosting,
  worldNotes,
} from './shared-servers';
import { isBeingEnded } from './without-copy';

/** Connects shared worlds to the start and end of servers and to the signed-in account. */

const UPLOAD_MS = 5 * 60_000;
/** A single failure is often solved by the next upload, so the user is warned only after several. */
const FAILURES_BEFORE_WARNING = 3;

/** Claims the host role and downloads the newest version before a game starts. */
export async function hostWorld(run: Run, signal: AbortSignal): Promise<void> {
  const { serverId, record, downloadBeforeStart } = run;
  // A world that is no longer shared can have an interrupted merge too.
  await resolveInterruptedMerge(record.serverPath ?? '', worldNotes.of(serverId));
  const onStage = (stage: Stage) => reportStage(serverId, stage);
  if (!isShared(record)) {
    if (!record.multihostSetupPending) return;
    await prepareAlone(record, onStage, signal);
    run.server = (await getServerRecord(serverId)) ?? record;
    return;
  }
  if (await hostsForOthers(record)) await removeForeignTunnelKeys(record.serverPath, worldNotes.of(serverId));
  const choice = downloadBeforeStart === undefined ? undefined : downloadBeforeStart ? 'cloud' : 'local';
  const setUp = record.multihostSetupPending ? setUpCopy(onStage) : undefined;
  const onFetch = () => onStage(stageOf('downloadingShared'));
  await hostedWorldOf(serverId).prepareToHost({ signal, choice, setUp, onFetch });
  // Another member may have changed the server's version or mods.
  run.server = (await getServerRecord(serverId)) ?? record;
}

const uploadTimers = new Map<string, NodeJS.Timeout>();
/** Functions that stop watching the host role, by server id. */
const roleWatches = new Map<string, () => void>();

export function stopAutoCloudBackup(serverId: string): void {
  clearInterval(uploadTimers.get(serverId));
  uploadTimers.delete(serverId);
  roleWatches.get(serverId)?.();
  roleWatches.delete(serverId);
}

/** Uploads changes every few minutes, and checks whether another computer has become the host. */
function startAutoCloudBackup(serverId: string): void {
  stopAutoCloudBackup(serverId);
  const shared = sharedServers().find(({ id }) => id === serverId);
  if (shared) roleWatches.set(serverId, watchRole(shared));
  let failures = 0;
  const upload = async () => {
    const server = await getServerRecord(serverId);
    if (!isShared(server)) return stopAutoCloudBackup(serverId);
    const world = hostedWorldOf(serverId);
    if (!uploadsWhileHosting(server.supabaseLocalServerId)) return world.checkRole();
    if (world.isBusy) return;
    try {
      await world.upload();
      failures = 0;
    } catch (error) {
      failures += 1;
      console.warn(`[Shared worlds] ${server.name} was not uploaded:`, messageOf(error));
      if (failures !== FAILURES_BEFORE_WARNING) return;
      showWarningInConsole(serverId, { code: 'sharedPlayWaits', values: { detail: messageOf(error) } });
    }
  };
  uploadTimers.set(
    serverId,
    setInterval(
      () =>
        void upload().catch((error) => console.error('[Shared worlds] The regular upload failed:', error)),
      UPLOAD_MS,
    ),
  );
}

/** Continues uploads for a game that was already running when the application started. */
export async function keepUploading({ serverId, record }: Run): Promise<void> {
  if (isShared(record)) await hostRunningGame(serverId);
}

async function hostRunningGame(serverId: string): Promise<void> {
  const world = hostedWorldOf(serverId);
  if (world.state !== 'hosting') await world.adoptRunningGame();
  startAutoCloudBackup(serverId);
  void world.uploadFirst().catch((error) => console.error('[Shared worlds] The first upload failed:', error));
}

/** Uploads a newly shared world, and retries until that succeeds. */
export async function beginSharing(serverId: string): Promise<void> {
  const isRunning = ['online', 'starting'].includes(getCachedServerStatus(serverId)?.status ?? '');
  if (isRunning) return hostRunningGame(serverId);
  const world = hostedWorldOf(serverId);
  world.stopHosting();
  await world.finishHosting();
}

/** Starts the last upload after a game without waiting for it. */
export function leaveWorld({ serverId, server }: Run): void {
  stopAutoCloudBackup(serverId);
  // The server may have been shared or unshared while it was running.
  const now = getServerListSnapshot().find(({ id }) => id === serverId);
  if (isShared(server) || isShared(now)) hostedWorldOf(serverId).stopHosting();
}

/** Uploads changes and releases host roles that are left from an earlier run of the application. */
export async function takeUpWorlds({ user, data, signal }: Account): Promise<void> {
  await data;
  for (const server of sharedServers({ userId: user.id })) {
    const noted = await worldNotes.of(server.id).read();
    const isDue = noted.role !== undefined || isFirstUploadDue(noted);
    // If a game from an earlier run is still active, its end triggers the same upload.
    if (isDue && !isServerActive(server.id) && !signal.aborted) hostedWorldOf(server.id).stopHosting();
    await notifySafetyCopy(copyOf(server));
  }
  const stop = onRowChange('multihost_servers', async (changes) => {
    for (const { new: row } of changes) {
      if (!row || row.host_user_id === undefined) continue;
      const cloudServerId = String(row.id);
      const [server] = sharedServers({ userId: user.id, cloudServerId });
      if (row.host_user_id !== user.id || !(await isHeldHere(row))) {
        if (server && hostedWorldOf(server.id).state === 'hosting')
          await hostedWorldOf(server.id).checkRole();
        continue;
      }
      if (!server) {
        if (!isBeingEnded(cloudServerId)) await releaseRole({ cloudServerId, userId: user.id });
      } else if (!isServerActive(server.id)) await hostedWorldOf(server.id).releaseStaleRole();
    }
  });
  const stopFollowingReach = onReachChange((isInReach) => {
    if (isInReach) for (const world of hostedWorlds()) world.retryNow();
  });
  signal.addEventListener('abort', () => {
    stop();
    stopFollowingReach();
    for (const world of hostedWorlds()) void world.pauseRetries();
  });
}

const handOver = (server: SharedServer, staysHere: boolean): Promise<void> => {
  const world = hostedWorldOf(server.id);
  return world.runUrgently(() => world.handOver(copyOf(server), { staysHere }));
};

/** Uploads the latest changes before the user deletes the files of a copy. */
export async function handOverRemoved(server: StoredServer): Promise<void> {
  if (isShared(server)) await handOver(server, false);
}

interface Leaving {
  readonly end?: () => Promise<void>;
  /** Continues if the upload fails: the latest changes then remain only on this computer. */
  readonly keepsLastPlay?: boolean;
}

/** Uploads the latest changes and releases the host role before the user leaves a group. */
export async function leaveGroup(
  userId: string,
  cloudServerId: string,
  { end, keepsLastPlay }: Leaving = {},
): Promise<void> {
  const copies = sharedServers({ userId, cloudServerId });
  for (const server of copies) {
    const { id, name } = server;
    checkFolderNotLocked(server); // while the folder is being moved, its files would seem deleted
    if (isServerActive(id)) await stopExistingServer(id, { waitForFullState: true });
    if (isServerActive(id)) throw new FailureError('serverKeepsRunning', { server: name });
    await handOver(server, true).catch((error) => {
      if (!keepsLastPlay || knownFailureOf(error)?.code !== 'lastPlayStaysHere') throw error;
    });
  }
  if (end) await (copies.length > 0 ? leaveWithoutNotice(cloudServerId, end) : end());
}

/** Releases the host role after the user has removed a server, so that the other members can host. */
export async function leaveRemoved(server: StoredServer): Promise<void> {
  if (!isShared(server)) return;
  stopAutoCloudBackup(server.id);
  await forgetWorld(server);
  await releaseRole(copyOf(server));
}
