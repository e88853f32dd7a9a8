import { abortable, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { type Stage, stageOf } from '#shared/texts/stages';
import { getServerListSnapshot, getServerRecord } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { isServerActive, type Run, reportStage } from '../../servers/running';
import type { Account } from '../account';
import { onReachChange } from '../backend';
import { onRowChange } from '../mirror';
import { modsNeverUploaded } from '../shared-settings';
import { removeForeignTunnelKeys, resolveInterruptedMerge } from '../world-files';
import { isBeingEnded } from './end-without-copy';
import { isFirstUploadDue } from './note-rules';
import { fetchNewestRecord, followLoader, prepareAlone, setUpCopy } from './preparation';
import { startAutoCloudBackup, stopAutoCloudBackup } from './regular-uploads';
import { notifySafetyCopy } from './restore';
import { isHeldHere, releaseRole } from './role-requests';
import {
  copyOf,
  hostedWorldOf,
  hostedWorlds,
  hostsForOthers,
  isShared,
  sharedServers,
  worldNotes,
} from './shared-servers';

/* Connects shared worlds to the start and end of servers and to the signed-in account. */

/** Claims the host role and downloads the newest version before a game starts. */
export async function prepareToHost(run: Run, signal: AbortSignal): Promise<void> {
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
  let isFetched = false;
  const onFetch = () => {
    isFetched = true;
    onStage(stageOf('downloadingShared'));
  };
  await hostedWorldOf(serverId).prepareToHost({ signal, choice, setUp, onFetch });
  if (isFetched) {
    await abortable(fetchNewestRecord(copyOf(record)), signal).catch((error) => {
      throwIfAborted(signal);
      console.warn('[Shared worlds] The newest settings could not be read:', messageOf(error));
    });
  }
  await followLoader(copyOf(record), onStage, signal);
  // Another member may have changed the server's version or mods.
  run.server = (await getServerRecord(serverId)) ?? record;
  // The world was never played with a mod that another member has added since the last upload.
  const { files = {} } = await worldNotes.of(serverId).read();
  const isUploaded = (name: string) => `mods/${name}` in files || `mods-disabled/${name}` in files;
  run.acceptedMods = [...run.acceptedMods, ...(await modsNeverUploaded(serverId, isUploaded))];
}

/** Uploads changes regularly while a game runs, also one from an earlier run of the application. */
export async function startRegularUploads({ serverId, record }: Run): Promise<void> {
  if (isShared(record)) await hostRunningGame(serverId);
}

async function hostRunningGame(serverId: string): Promise<void> {
  const world = hostedWorldOf(serverId);
  if (world.state !== 'hosting') await world.adoptRunningGame();
  startAutoCloudBackup(serverId);
}

/** Uploads a newly shared world, and retries until that succeeds. */
export async function startFirstUpload(serverId: string): Promise<void> {
  const isRunning = ['online', 'starting'].includes(getCachedServerStatus(serverId)?.status ?? '');
  if (isRunning) return hostRunningGame(serverId);
  const world = hostedWorldOf(serverId);
  world.stopHosting();
  await world.finishHosting();
}

/** Starts the last upload after a game without waiting for it. */
export function startLastUpload({ serverId, server, isLaunched }: Run): void {
  stopAutoCloudBackup(serverId);
  // The server may have been shared or unshared while it was running.
  const now = getServerListSnapshot().find(({ id }) => id === serverId);
  if (isShared(server) || isShared(now)) hostedWorldOf(serverId).stopHosting({ hasRun: isLaunched });
}

/**
 * Uploads changes and releases host roles that are left from an earlier run of the application. Then follows changes of
 * the host roles until the user signs out.
 */
export async function resumePendingUploads({ user, data, signal }: Account): Promise<void> {
  await data;
  for (const server of sharedServers({ userId: user.id })) {
    const noted = await worldNotes.of(server.id).read();
    const isDue = noted.role !== undefined || isFirstUploadDue(noted);
    // If a game from an earlier run is still active, its end triggers the same upload.
    if (isDue && !isServerActive(server.id) && !signal.aborted) hostedWorldOf(server.id).stopHosting();
    await notifySafetyCopy(copyOf(server));
  }
  const stopFollowingRows = onRowChange('multihost_servers', async (changes) => {
    for (const { new: row } of changes) if (row) await checkHost(row, user.id);
  });
  const stopFollowingReach = onReachChange((isInReach) => {
    if (isInReach) for (const world of hostedWorlds()) world.retryNow();
  });
  signal.addEventListener('abort', () => {
    stopFollowingRows();
    stopFollowingReach();
    for (const world of hostedWorlds()) void world.pauseRetries();
  });
}

/** Stops a game whose host role was lost, and releases a role that this computer has but does not use. */
async function checkHost(row: Readonly<Record<string, unknown>>, userId: string): Promise<void> {
  if (row.host_user_id === undefined) return;
  const cloudServerId = String(row.id);
  const [server] = sharedServers({ userId, cloudServerId });
  const world = server && hostedWorldOf(server.id);
  if (row.host_user_id !== userId || !(await isHeldHere(row))) {
    if (world?.state === 'hosting') await world.checkRole();
  } else if (!server) {
    if (!isBeingEnded(cloudServerId)) await releaseRole({ cloudServerId, userId });
  } else if (!isServerActive(server.id)) await world?.releaseStaleRole();
}
