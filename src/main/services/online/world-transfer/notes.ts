import type { Failure } from '#shared/texts/failures';
import { warnInConsole } from '../../servers/live';
import type { Merged } from '../world-files';
import { broadcastCloudTransferProgress, resolveCloudTransferServerName } from './progress';
import type { SharedWorld } from './shared-world';

/** So many names are enough to find the others. */
const NAMED = 5;

/** An upload every few minutes would say the same. */
const told = new Set<string>();

export interface Outcome extends Merged {
  readonly leftOut: readonly string[];
}

/** Tells the player what a transfer that has worked left behind: in the window at once, and in the console, where it stays. */
export async function tellOutcome(
  { serverId, cloudServerId }: SharedWorld,
  direction: 'upload' | 'download',
  { setAside, leftOut }: Outcome,
): Promise<void> {
  const notes: Failure[] = [];
  if (setAside) notes.push({ code: 'unsentPlayKept', values: { folder: setAside } });
  if (leftOut.length > 0) {
    const files = leftOut.slice(0, NAMED).join(', ') + (leftOut.length > NAMED ? ', …' : '');
    const code = direction === 'upload' ? 'sharedFilesNotSent' : 'sharedFilesNotStored';
    notes.push({ code, values: { files } });
  }
  const isNew = (note: Failure) => !told.has(`${serverId} ${JSON.stringify(note)}`);
  const fresh = notes.filter(isNew);
  if (fresh.length === 0) return;
  for (const note of fresh) {
    told.add(`${serverId} ${JSON.stringify(note)}`);
    warnInConsole(serverId, note);
  }
  broadcastCloudTransferProgress({
    direction,
    supabaseServerId: cloudServerId,
    localServerId: serverId,
    serverName: await resolveCloudTransferServerName(cloudServerId, serverId),
    phase: direction === 'upload' ? 'uploading' : 'downloading',
    done: 0,
    total: 0,
    notes: fresh,
  });
}
