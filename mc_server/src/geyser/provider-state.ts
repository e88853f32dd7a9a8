import { readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Document } from 'yaml';
import { services } from '#node/services';
import type { NetherNetTunnel } from '#shared/types/control/geyser';
import { config } from '../configuration';

/*
 * Geyser stores its last registration beside its configuration and reuses it. After a change of service or tunnel,
 * that registration is invalid.
 */

const folderBeside = (relPath: string) => join(config().serverDir, dirname(relPath), 'nethernet');

/** The service of Geyser's last registration. */
export async function readProvider(relPath: string): Promise<string | undefined> {
  const file = join(folderBeside(relPath), 'provider-state', 'provider-state.json');
  try {
    const { provider } = JSON.parse(await readFile(file, 'utf8'));
    return (typeof provider === 'string' && provider.trim()) || undefined;
  } catch {
    return undefined;
  }
}

/** Deletes Geyser's registration unless it fits the tunnel. Call this before the configuration changes. */
export async function clearStaleProvider(
  relPath: string,
  document: Document,
  { token }: NetherNetTunnel,
): Promise<void> {
  const set = (key: string) => String(document.getIn(['bedrock', 'signaling', 'nxs', key]) ?? '').trim();
  const isOther = (one: string | undefined, other: string | undefined) =>
    Boolean(one && other) && one !== other;
  const endpoint = services().tunnels.netherNetSignalling;
  if (
    isOther(set('endpoint'), endpoint) ||
    isOther(set('token'), token) ||
    isOther(await readProvider(relPath), endpoint)
  ) {
    await rm(folderBeside(relPath), { recursive: true, force: true });
  }
}
