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
import { leaveOnPurpose } from '../shared-settings';
import { dropForeignKeys, settleMerge } from '../world-files';
import { isFirstDue } from './lost-world';
import { prepareAlone, setUpCopy } from './preparation';
import { tellSafetyCopy } from './restore';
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

/** What a server, and an account, go through on behalf of shared worlds. */

const UPLOAD_MS = 5 * 60_000;
/** One failure may be gone with the next upload. */
const TOLD_FAILURES = 3;

/** Before a game starts: nobody else hosts its world, and the copy here is the newest. */
export async function hostWorld(run: Run, signal: AbortSignal): Promise<void> {
  const { serverId, record, downloadBeforeStart } = run;
  // Also of a world that is shared no longer.
  await settleMerge(record.serverPath ?? '', worldNotes.of(serverId));
  const onStage = (stage: Stage) => reportStage(serverId, stage);
  if (!isShared(record)) {
    if (!record.multihostSetupPending) return;
    await prepareAlone(record, onStage, signal);
    run.server = (await getServerRecord(serverId)) ?? record;
    return;
  }
  if (await hostsForOthers(record)) await dropForeignKeys(record.serverPath, worldNotes.of(serverId));
  const choice = downloadBeforeStart === undefined ? undefined : downloadBeforeStart ? 'cloud' : 'local';
  const setUp = record.multihostSetupPending ? setUpCopy(onStage) : undefined;
  const onFetch = () => onStage(stageOf('downloadingShared'));
  await hostedWorldOf(serverId).arrive({ signal, choice, setUp, onFetch });
  // Others may have changed its version or its mods.
  run.server = (await getServerRecord(serverId)) ?? record;
}

const uploads = new Map<string, NodeJS.Timeout>();
/** Ends the look at who has the role, by server. */
const watches = new Map<string, () => void>();

export function stopAutoCloudBackup(serverId: string): void {
  clearInterval(uploads.get(serverId));
  uploads.delete(serverId);
  watches.get(serverId)?.();
  watches.delete(serverId);
}

/** Sends what is played every few minutes, and finds out whether somebody else has the world meanwhile. */
function startAutoCloudBackup(serverId: string): void {
  stopAutoCloudBackup(serverId);
  const shared = sharedServers().find(({ id }) => id === serverId);
  if (shared) watches.set(serverId, watchRole(shared));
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
      if (failures !== TOLD_FAILURES) return;
      showWarningInConsole(serverId, { code: 'sharedPlayWaits', values: { detail: messageOf(error) } });
    }
  };
  uploads.set(
    serverId,
    setInterval(() => void upload().catch((error) => console.error('[Shared worlds]', error)), UPLOAD_MS),
  );
}

/** A game that was found running has not gone through the start. */
export async function keepUploading({ serverId, record }: Run): Promise<void> {
  if (isShared(record)) await joinRunning(serverId);
}

async function joinRunning(serverId: string): Promise<void> {
  const world = hostedWorldOf(serverId);
  if (world.turn !== 'hosting') await world.join();
  startAutoCloudBackup(serverId);
  void world.uploadFirst().catch((error) => console.error('[Shared worlds]', error));
}

/** Sends the world of a server that was just shared, and tries again until it has arrived. */
export async function beginSharing(serverId: string): Promise<void> {
  const isRunning = ['online', 'starting'].includes(getCachedServerStatus(serverId)?.status ?? '');
  if (isRunning) return joinRunning(serverId);
  const world = hostedWorldOf(serverId);
  world.leave();
  await world.leaveNow();
}

/** The game is gone. Nobody waits for the upload of what was played. */
export function leaveWorld({ serverId, server }: Run): void {
  stopAutoCloudBackup(serverId);
  // Its world may have been shared, or be shared no longer, since the run began.
  const now = getServerListSnapshot().find(({ id }) => id === serverId);
  if (isShared(server) || isShared(now)) hostedWorldOf(serverId).leave();
}

/** Sends what an earlier run of the application could not send, and gives back what it had taken. */
export async function takeUpWorlds({ user, data, signal }: Account): Promise<void> {
  await data;
  for (const server of sharedServers({ userId: user.id })) {
    const noted = await worldNotes.of(server.id).read();
    const isDue = noted.role !== undefined || isFirstDue(noted);
    // The end of a left-over game comes to the same.
    if (isDue && !isServerActive(server.id) && !signal.aborted) hostedWorldOf(server.id).leave();
    await tellSafetyCopy(copyOf(server));
  }
  const stop = onRowChange('multihost_servers', async (changes) => {
    for (const { new: row } of changes) {
      if (!row || row.host_user_id === undefined) continue;
      const cloudServerId = String(row.id);
      const [server] = sharedServers({ userId: user.id, cloudServerId });
      if (row.host_user_id !== user.id || !(await isHeldHere(row))) {
        if (server && hostedWorldOf(server.id).turn === 'hosting') await hostedWorldOf(server.id).checkRole();
        continue;
      }
      if (!server) {
        if (!isBeingEnded(cloudServerId)) await releaseRole({ cloudServerId, userId: user.id });
      } else if (!isServerActive(server.id)) await hostedWorldOf(server.id).returnStray();
    }
  });
  const unfollow = onReachChange((isInReach) => {
    if (isInReach) for (const world of hostedWorlds()) world.tryAgain();
  });
  signal.addEventListener('abort', () => {
    stop();
    unfollow();
    for (const world of hostedWorlds()) void world.rest();
  });
}

const handOver = (server: SharedServer, staysHere: boolean): Promise<void> => {
  const world = hostedWorldOf(server.id);
  return world.hurry(() => world.handOver(copyOf(server), { staysHere }));
};

/** The files of a copy are about to be deleted: what was played on it may be nowhere else yet. */
export async function handOverRemoved(server: StoredServer): Promise<void> {
  if (isShared(server)) await handOver(server, false);
}

interface Leaving {
  /** Ends the membership. */
  readonly end?: () => Promise<void>;
  /** Lets the user go also where that fails: then it stays on this computer alone. */
  readonly keepsLastPlay?: boolean;
}

/** The user leaves a group. What was played here reaches the others first, and they can host at once. */
export async function leaveGroup(
  userId: string,
  cloudServerId: string,
  { end, keepsLastPlay }: Leaving = {},
): Promise<void> {
  const copies = sharedServers({ userId, cloudServerId });
  for (const server of copies) {
    const { id, name } = server;
    checkFolderNotLocked(server); // on its way elsewhere, the last play would pass for gone
    if (isServerActive(id)) await stopExistingServer(id, { waitForFullState: true });
    if (isServerActive(id)) throw new FailureError('serverKeepsRunning', { server: name });
    await handOver(server, true).catch((error) => {
      if (!keepsLastPlay || knownFailureOf(error)?.code !== 'lastPlayStaysHere') throw error;
    });
  }
  if (end) await (copies.length > 0 ? leaveOnPurpose(cloudServerId, end) : end());
}

/** The user has removed a server of this computer. The others keep the world, and can host it at once. */
export async function leaveRemoved(server: StoredServer): Promise<void> {
  if (!isShared(server)) return;
  stopAutoCloudBackup(server.id);
  await forgetWorld(server);
  await releaseRole(copyOf(server));
}
