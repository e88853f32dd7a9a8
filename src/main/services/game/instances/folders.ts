import { createHash } from 'node:crypto';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ClientLaunchOptions } from '#shared/types/contract/game/launch';
import { APP_BRANDING } from '../../../application';

const ofWindows = () => process.env.APPDATA ?? join(homedir(), 'AppData', 'Roaming');

/** Holds what the games of this application need: a folder for each server, and what these share. */
export const getVezorIvariveDir = (): string =>
  join(process.platform === 'win32' ? ofWindows() : homedir(), APP_BRANDING.NAME);

/** Where the game of its own makers keeps its files. Nothing is written there. */
export function getMinecraftDir(): string {
  if (process.platform === 'win32') return join(ofWindows(), '.minecraft');
  if (process.platform === 'darwin') return join(homedir(), 'Library/Application Support/minecraft');
  return join(homedir(), '.minecraft');
}

/** A name as a part of a folder's name. Names in other scripts would all be the same without a sign of their own. */
function sanitizeWorldName(name: string): string {
  const trimmed = name.trim();
  const safe = trimmed.replace(/[^\w. -]/g, '_') || 'world';
  if (!/[^\0-\x7f]/.test(trimmed)) return safe;
  return `${safe}-${createHash('sha1').update(trimmed).digest('hex').slice(0, 8)}`;
}

type Server = Pick<
  ClientLaunchOptions,
  'serverId' | 'supabaseServerId' | 'serverName' | 'serverOwnerUsername' | 'worldName'
>;

/** The game folder of a server. One that is linked to the cloud has the same for everybody who names it. */
export function clientInstanceDir(server: Server): string {
  const { serverId, supabaseServerId, serverName, serverOwnerUsername, worldName } = server;
  const id = supabaseServerId?.trim() || serverId?.trim();
  const byName = serverName && serverOwnerUsername ? [serverName, serverOwnerUsername] : [worldName ?? ''];
  const key = (id ? [id] : byName).map(sanitizeWorldName).join('-');
  return join(getVezorIvariveDir(), `${key}-client-instance`);
}
