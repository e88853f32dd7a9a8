import type { Failure } from '#shared/texts/failures';
import type { CloudTransferProgressEvent } from '#shared/types/contract/online/shared-worlds';
import { showWarningInConsole } from '../../servers/live';
import type { Merged } from '../world-files';
import { broadcastCloudTransferProgress, resolveCloudTransferServerName } from './progress';
import type { SharedWorld } from './shared-world';

type About = Pick<CloudTransferProgressEvent, 'direction' | 'phase'>;

/** What was told before any page could hear it: an account can be there sooner than the window. */
let early: CloudTransferProgressEvent[] | undefined = [];

/** The first page listens. */
export function sendEarlyNotes(): void {
  for (const event of early ?? []) broadcastCloudTransferProgress(event);
  early = undefined;
}

/** Tells the player something about a shared world: in the window at once, and in the console, where it stays. */
export async function tellPlayer(
  { serverId, cloudServerId }: Pick<SharedWorld, 'serverId' | 'cloudServerId'>,
  about: About,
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
  early?.push(event);
  broadcastCloudTransferProgress(event);
}

/** So many names are enough to find the others. */
const NAMED = 5;

/** An upload every few minutes would say the same. */
const told = new Set<string>();

interface Outcome extends Merged {
  readonly leftOut: readonly string[];
}

/** Tells the player what a transfer that has worked left behind. */
export async function tellOutcome(
  world: SharedWorld,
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
  const keyOf = (note: Failure) => `${world.serverId} ${JSON.stringify(note)}`;
  const fresh = notes.filter((note) => !told.has(keyOf(note)));
  if (fresh.length === 0) return;
  for (const note of fresh) told.add(keyOf(note));
  await tellPlayer(world, { direction, phase: direction === 'upload' ? 'uploading' : 'downloading' }, fresh);
}
