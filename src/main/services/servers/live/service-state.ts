import { askService, getMcConnectionForDir } from '../control-service';
import { getServerRecord } from '../list';

/** The servers whose game runs here: from its launch, or from when we found it running, until its end is dealt with. */
export const activeProcesses = new Set<string>();

/**
 * Writes a command to the console of a server. Answers false when there is no such server or nothing runs for it, and
 * fails when the service refuses, as it does while the game is down.
 */
export async function sendCommand(serverId: string, command: string): Promise<boolean> {
  const serverPath = (await getServerRecord(serverId).catch(() => undefined))?.serverPath;
  const service = serverPath ? getMcConnectionForDir(serverPath) : null;
  if (!service) return false;
  await askService(service, 'POST /command', { body: { command } });
  return true;
}
