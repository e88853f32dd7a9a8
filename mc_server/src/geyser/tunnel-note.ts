import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '#node/safe-file';
import { config } from '../configuration';
import { logWarn } from '../log';

/*
 * Users may set up a tunnel of their own. We store which tunnel we have set, without its secret, and remove no other.
 */

const file = () => join(config().serverDir, 'vezorivarive', 'geyser-tunnel.json');
const digestOf = (token: string) => createHash('sha256').update(token).digest('hex');

export async function isTunnelOfOurs(token: unknown): Promise<boolean> {
  const noted = await readFile(file(), 'utf8').catch(() => '{}');
  return noted.includes(digestOf(String(token ?? '')));
}

export async function recordTunnel(token: string): Promise<void> {
  if (await isTunnelOfOurs(token)) return;
  await replaceFile(file(), JSON.stringify({ sha256: digestOf(token) })).catch((error) =>
    logWarn('[Geyser] The record of the tunnel cannot be written:', error),
  );
}
