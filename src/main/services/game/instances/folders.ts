import { createHash } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { APP_BRANDING } from '../../../application';

const ofWindows = () => process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');

/** The folder with the game folders of all servers and the files that they share. */
export const getVezorIvariveDir = (): string =>
  join(process.platform === 'win32' ? ofWindows() : homedir(), APP_BRANDING.NAME);

/** The folder of the official game. Nothing is written to it. */
export function getMinecraftDir(): string {
  if (process.platform === 'win32') return join(ofWindows(), '.minecraft');
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support/minecraft');
  return join(homedir(), '.minecraft');
}

/**
 * Makes a folder name from a name. A name with non-Latin characters gets a hash, because otherwise such
 * names could become equal.
 */
function sanitizeWorldName(name: string): string {
  const trimmed = name.trim();
  const safe = trimmed.replace(/[^\w. -]/g, '_') || 'world';
  if (!/[^\0-\x7f]/.test(trimmed)) return safe;
  return `${safe}-${createHash('sha1').update(trimmed).digest('hex').slice(0, 8)}`;
}

const INSTANCE_ENDING = '-client-instance';

type Server = Pick<
  ClientLaunchOptions,
  'serverId' | 'supabaseServerId' | 'serverName' | 'serverOwnerUsername' | 'worldName'
>;

/** The game folder of a server. With a cloud id, it is the same however the server is named. */
export function clientInstanceDir(server: Server): string {
  const { serverId, supabaseServerId, serverName, serverOwnerUsername, worldName } = server;
  const id = supabaseServerId?.trim() || serverId?.trim();
  const byName = serverName && serverOwnerUsername ? [serverName, serverOwnerUsername] : [worldName ?? ''];
  const key = (id ? [id] : byName).map(sanitizeWorldName).join('-');
  return join(getVezorIvariveDir(), key + INSTANCE_ENDING);
}

/** The game folders of all servers. */
export const allInstanceDirs = async (): Promise<readonly string[]> =>
  (await readdir(getVezorIvariveDir()).catch(() => []))
    .filter((name) => name.endsWith(INSTANCE_ENDING))
    .map((name) => join(getVezorIvariveDir(), name));
