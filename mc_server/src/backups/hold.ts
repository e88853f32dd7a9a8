import { FailureError } from '#node/failure';
import type { WorldHold } from '#shared/types/control/backups';
import { getServerProcess, isGameInBackground, isServerRunning } from '../game';
import { flushWorldForBackup, resumeAutosaveAfterBackup } from './save-barrier';
import { trace } from './trace';
import { waitForStop, worldWriteSignal } from './world-writes';

/** After a crash of the host, the game resumes its saves when this time is over. */
const LEASE_MS = 60_000;

let lease: NodeJS.Timeout | undefined;
/** The game that was told to pause its saves. A game that has started since then was not told. */
let heldGame: ReturnType<typeof getServerProcess>;
/** Aborted when the host's copy mixes two states of the world. */
let worldIsWritten: AbortSignal | undefined;

/**
 * Makes a running game save and then pause its saves, so that the host can copy the files. Each further call extends
 * the pause by a minute.
 */
export async function holdWorld(): Promise<WorldHold> {
  if (lease && isServerRunning() && heldGame === getServerProcess()) {
    beginLease();
    return { isHeld: true };
  }
  await waitForStop();
  if (!isServerRunning()) return { isHeld: false };
  if (isGameInBackground()) throw new FailureError('gameInBackground');
  if (lease) resumeAutosaveAfterBackup();
  else worldIsWritten = worldWriteSignal(); // files copied while another game ran stay invalid
  heldGame = getServerProcess();
  beginLease();
  const lengths = await flushWorldForBackup();
  if (lease) beginLease();
  return { isHeld: true, savedLengths: lengths && Object.fromEntries(lengths) };
}

function beginLease(): void {
  clearTimeout(lease);
  lease = setTimeout(() => {
    trace('the host has not extended the pause of the saves, so the game saves again');
    releaseWorld();
  }, LEASE_MS);
}

/** Lets the game save again. Returns whether the saves were paused all the time. */
export function releaseWorld(): boolean {
  if (!lease) return false;
  clearTimeout(lease);
  lease = undefined;
  resumeAutosaveAfterBackup();
  return worldIsWritten?.aborted === false;
}
