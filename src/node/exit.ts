import { spawn } from 'node:child_process';

const EXIT_LIMIT_MS = 2000;

/**
 * Called right before the end of this process. Node's own exit waits for every pending file access, even on a drive that
 * never responds.
 */
export function killIfExitHangs(): void {
  if (!process.getActiveResourcesInfo().some((resource) => resource.startsWith('FSReq'))) return;
  const kill = `setTimeout(() => { try { process.kill(${process.pid}, 'SIGKILL'); } catch {} }, ${EXIT_LIMIT_MS})`;
  spawn(process.execPath, ['-e', kill], { detached: true, stdio: 'ignore', windowsHide: true }).unref();
}
