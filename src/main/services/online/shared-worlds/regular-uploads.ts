import { isAbort } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { getServerRecord } from '../../servers/list';
import { showWarningInConsole } from '../../servers/live';
import { waitForBackend } from '../backend';
import { uploadRetryDelayMs } from './last-upload';
import { isFirstUploadDue } from './note-rules';
import { watchRole } from './role-watch';
import {
  hostedWorldOf,
  isShared,
  notifyWait,
  sharedServers,
  uploadsWhileHosting,
  worldNotes,
} from './shared-servers';

/* Uploads while a game runs. */

const UPLOAD_MS = 5 * 60_000;
/** A single failure is often solved by the next upload, so the user is warned only after several. */
const FAILURES_BEFORE_WARNING = 3;

/** Aborted when the game has ended, by server id. */
const runningGames = new Map<string, AbortController>();

/** Ends the regular uploads, because the game has ended or the world is no longer shared. */
export function stopAutoCloudBackup(serverId: string): void {
  runningGames.get(serverId)?.abort();
  runningGames.delete(serverId);
}

/** Uploads changes every few minutes, and checks whether another computer has become the host. */
export function startAutoCloudBackup(serverId: string): void {
  stopAutoCloudBackup(serverId);
  const game = new AbortController();
  runningGames.set(serverId, game);
  const shared = sharedServers().find(({ id }) => id === serverId);
  const stopWatching = shared && watchRole(shared);
  const upload = regularUpload(serverId);
  const timer = setInterval(
    () => void upload().catch((error) => console.error('[Shared worlds] The regular upload failed:', error)),
    UPLOAD_MS,
  );
  game.signal.addEventListener('abort', () => {
    clearInterval(timer);
    stopWatching?.();
  });
  void uploadFirst(serverId, game.signal).catch((error) =>
    console.error('[Shared worlds] The first upload failed:', error),
  );
}

/** Returns a function that uploads the changes, and warns the user after several failures. */
function regularUpload(serverId: string): () => Promise<void> {
  let failures = 0;
  return async () => {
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
}

/** Uploads a newly shared world until that succeeds, because no other member can play before. */
async function uploadFirst(serverId: string, game: AbortSignal): Promise<void> {
  const isDue = async () => !game.aborted && isFirstUploadDue(await worldNotes.of(serverId).read());
  for (let failures = 0; await isDue(); ) {
    try {
      await hostedWorldOf(serverId).upload();
      if (failures > 0) void notifyWait(serverId);
    } catch (error) {
      failures += 1;
      console.error('[Shared worlds] The first upload failed and will be retried:', messageOf(error));
      // The user needs no message about an upload that was cancelled.
      if (failures === 1 && !isAbort(error)) {
        void notifyWait(serverId, { code: 'sharedPlayWaits', values: { detail: messageOf(error) } });
      }
      await waitForBackend(uploadRetryDelayMs(failures));
    }
  }
}
