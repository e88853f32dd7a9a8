import type { Failure } from '#shared/texts/failures';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { showWarningInConsole } from '../../servers/live';
import type { Merged } from '../world-files';
import { broadcastCloudTransferProgress, resolveCloudTransferServerName } from './progress';
import type { SharedWorld } from './shared-world';

type TransferStep = Pick<CloudTransferProgressEvent, 'direction' | 'phase'>;

/** Messages from before the window was ready. Undefined from then on. */
let pendingEvents: CloudTransferProgressEvent[] | undefined = [];

/** Called when the page in the window listens for events. */
export function sendPendingMessages(): void {
  for (const event of pendingEvents ?? []) broadcastCloudTransferProgress(event);
  pendingEvents = undefined;
}

/** Shows messages about a shared world in the window, and in the server's console, where they stay readable. */
export async function notifyPlayer(
  { serverId, cloudServerId }: Pick<SharedWorld, 'serverId' | 'cloudServerId'>,
  about: TransferStep,
  notes: readonly Failure[],
): Promise<void> {
  for (const note of notes) showWarningInConsole(serverId, note);
  const event = {
    ...about,
    supabaseServerId: cloudServerId,
    localServerId: serverId,
    serverName: await resolveCloudTransferServerName(cloudServerId, serverId),
    done: 0,
    total: 0,
    notes,
  };
  pendingEvents?.push(event);
  broadcastCloudTransferProgress(event);
}

/** A message names only this many files, to stay readable. */
const MAX_NAMED_FILES = 5;

/** Prevents the same message after every automatic upload. */
const sentNotes = new Set<string>();

interface Outcome extends Merged {
  readonly skippedFiles: readonly string[];
}

/** After a successful transfer, tells the player about skipped files and kept copies. */
export async function notifyOutcome(
  world: SharedWorld,
  direction: 'upload' | 'download',
  { unsentCopy, skippedFiles }: Outcome,
): Promise<void> {
  const notes: Failure[] = [];
  if (unsentCopy) notes.push({ code: 'unsentPlayKept', values: { folder: unsentCopy } });
  if (skippedFiles.length > 0) {
    const files =
      skippedFiles.slice(0, MAX_NAMED_FILES).join(', ') +
      (skippedFiles.length > MAX_NAMED_FILES ? ', …' : '');
    const code = direction === 'upload' ? 'sharedFilesNotSent' : 'sharedFilesNotStored';
    notes.push({ code, values: { files } });
  }
  const keyOf = (note: Failure) => `${world.serverId} ${JSON.stringify(note)}`;
  const fresh = notes.filter((note) => !sentNotes.has(keyOf(note)));
  if (fresh.length === 0) return;
  for (const note of fresh) sentNotes.add(keyOf(note));
  await notifyPlayer(
    world,
    { direction, phase: direction === 'upload' ? 'uploading' : 'downloading' },
    fresh,
  );
}
