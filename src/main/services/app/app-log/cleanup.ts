import { open, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';

const MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;
const MAX_TUNNEL_LOG_BYTES = 10 * 1024 * 1024;
const KEPT_TUNNEL_LOG_BYTES = 2 * 1024 * 1024;

const LOG_NAMES = /\.(log|log\.old|tmp)$|\.old\.log/i;
const KEPT_LOGS = /^(app-console|playit)\.log$/i;

/** Cuts the tunnel agent's log to its last part. Call only while the agent is not running. */
export async function shortenTunnelLog(userDataPath: string): Promise<void> {
  const name = (await readdir(userDataPath)).find((entry) => entry.toLowerCase() === 'playit.log');
  if (!name) return;
  const path = join(userDataPath, name);
  const file = await open(path, 'r');
  let end: Buffer;
  try {
    const { size } = await file.stat();
    if (size <= MAX_TUNNEL_LOG_BYTES) return;
    end = Buffer.alloc(KEPT_TUNNEL_LOG_BYTES);
    await file.read(end, 0, end.length, size - end.length);
  } finally {
    await file.close();
  }
  await replaceFile(path, end);
}

/** Deletes logs that have not changed for a week. A file that cannot be deleted is logged and skipped. */
export async function removeOldLogs(userDataPath: string, now = Date.now()): Promise<void> {
  for (const entry of await readdir(userDataPath, { withFileTypes: true })) {
    if (!entry.isFile() || !LOG_NAMES.test(entry.name) || KEPT_LOGS.test(entry.name)) continue;
    const path = join(userDataPath, entry.name);
    try {
      if (now - (await stat(path)).mtimeMs > MAX_AGE_MS) await rm(path);
    } catch (error) {
      console.warn(`[AppLog] ${entry.name} could not be removed:`, messageOf(error));
    }
  }
}
