import type { WorldHold } from '#shared/types/control/backups';
import { getServerProcess, isServerRunning } from '../game';
import { flushWorldForBackup, resumeAutosaveAfterBackup } from './save-barrier';
import { trace } from './trace';

/** A host that has died lets nobody's world go unsaved for longer. */
const LEASE_MS = 60_000;

let lease: NodeJS.Timeout | undefined;
/** The game that was told to hold still. One that has started since knows nothing of it. */
let heldGame: ReturnType<typeof getServerProcess>;

/**
 * Makes a running game save and hold still, so that the host can copy its files. Asked again while it does, it goes on
 * for another minute.
 */
export async function holdWorld(): Promise<WorldHold> {
  if (!isServerRunning()) return { isHeld: false };
  if (heldGame !== getServerProcess()) releaseWorld();
  if (lease) {
    beginLease();
    return { isHeld: true };
  }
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

export function releaseWorld(): void {
  if (!lease) return;
  clearTimeout(lease);
  lease = undefined;
  resumeAutosaveAfterBackup();
}
