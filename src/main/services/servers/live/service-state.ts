import { askService, getMcConnectionForDir } from '../control-service';
import { getServerRecord } from '../list';

/** The ids of servers with a running game, until the cleanup after its end. */
export const activeProcesses = new Set<string>();

/**
 * Sends a command to the console of a server. Returns false without a control service, and throws if the service
 * refuses the command because the game is not running.
 */
export async function sendCommand(serverId: string, command: string): Promise<boolean> {
  const serverPath = (await getServerRecord(serverId).catch(() => undefined))?.serverPath;
  const service = serverPath ? getMcConnectionForDir(serverPath) : null;
  if (!service) return false;
  await askService(service, 'POST /command', { body: { command } });
  return true;
}
