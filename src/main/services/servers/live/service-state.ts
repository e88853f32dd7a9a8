import { askService, getMcConnectionForDir, McServerHttpError } from '../control-service';
import { getServerRecord } from '../list';

/** The ids of servers with a running game, until the cleanup after its end. */
export const activeProcesses = new Set<string>();

/** Sends a command to the console of a server. Returns false if its game is not running. */
export async function sendCommand(serverId: string, command: string): Promise<boolean> {
  const serverPath = (await getServerRecord(serverId).catch(() => undefined))?.serverPath;
  const service = serverPath ? getMcConnectionForDir(serverPath) : null;
  if (!service) return false;
  try {
    await askService(service, 'POST /command', { body: { command } });
    return true;
  } catch (error) {
    if (error instanceof McServerHttpError && error.status === 409) return false; // the game is not launched yet
    throw error;
  }
}
