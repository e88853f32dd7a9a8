import { spawn } from 'node:child_process';
import { hasFileThreads } from './folders/file-thread';

/** A busy computer needs some seconds. */
const EXIT_LIMIT_MS = 5000;

/**
 * Called right before the end of this process. Node's own exit waits for every pending file access, even on a drive that
 * never responds.
 */
export function killIfExitHangs(): void {
  const isWaiting = process.getActiveResourcesInfo().some((resource) => resource.startsWith('FSReq'));
  if (!isWaiting && !hasFileThreads()) return;
  const kill = `setTimeout(() => { try { process.kill(${process.pid}, 'SIGKILL'); } catch {} }, ${EXIT_LIMIT_MS})`;
  spawn(process.execPath, ['-e', kill], { detached: true, stdio: 'ignore', windowsHide: true }).unref();
}
