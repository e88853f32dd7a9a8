import type { WorldHold } from '#shared/types/control/backups';
import { getServerProcess, isServerRunning } from '../game';
import { flushWorldForBackup, resumeAutosaveAfterBackup } from './save-barrier';
import { trace } from './trace';
import { untilStopIsOver, untilWorldIsWritten } from './world-writes';

/** A host that has died lets nobody's world go unsaved for longer. */
const LEASE_MS = 60_000;

let lease: NodeJS.Timeout | undefined;
/** The game that was told to hold still. One that has started since knows nothing of it. */
let heldGame: ReturnType<typeof getServerProcess>;
/** Aborted when what the host copies mixes two states of the world. */
let worldIsWritten: AbortSignal | undefined;

/**
 * Makes a running game save and hold still, so that the host can copy its files. Asked again while it does, it goes on
 * for another minute.
 */
export async function holdWorld(): Promise<WorldHold> {
  if (lease && isServerRunning() && heldGame === getServerProcess()) {
    beginLease();
    return { isHeld: true };
  }
  await untilStopIsOver();
  if (!isServerRunning()) return { isHeld: false };
  if (lease) resumeAutosaveAfterBackup();
  else worldIsWritten = untilWorldIsWritten(); // what was copied under another game stays spoilt
  heldGame = getServerProcess();
  beginLease();
  const lengths = await flushWorldForBackup();
  if (lease) beginLease();
  return { isHeld: true, savedLengths: lengths && Object.fromEntries(lengths) };
}

function beginLease(): void {
  clearTimeout(lease);
  lease = setTimeout(() => {
    trace('the world was held for a host that does not answer any more');
    releaseWorld();
  }, LEASE_MS);
}

/** Lets the game go on. Answers whether it has held still all the time. */
export function releaseWorld(): boolean {
  if (!lease) return false;
  clearTimeout(lease);
  lease = undefined;
  resumeAutosaveAfterBackup();
  return worldIsWritten?.aborted === false;
}
