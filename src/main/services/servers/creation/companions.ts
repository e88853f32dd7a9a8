import { type Stage, stageOf } from '#shared/texts/stages';
import type { StartResult } from '#shared/types/contract/servers/running';
import { restartReasonOf } from '../../network/tunnels';
import { getServerRecord } from '../list';
import { getOnlinePlayersForServer } from '../live';
import { isServerActive, restartExistingServer, startExistingServer } from '../running';
import { isPortTaken } from './creation-steps';

/*
 * A server's companions are Geyser and the voice chat, which listen on ports of their own beside it.
 */

interface CompanionOptions {
  readonly signal?: AbortSignal;
  readonly onStage?: (stage: Stage) => void;
}

/** If another program takes the port during the restart, a normal start finds the next free one. */
async function restart(serverId: string): Promise<StartResult> {
  const restarted = await restartExistingServer(serverId);
  const lostPort = !restarted.success && isPortTaken(serverId, restarted);
  return lostPort ? startExistingServer(serverId) : restarted;
}

/**
 * Connects Geyser and the voice chat of a server to its new tunnels, which needs a restart. A server with players is not
 * restarted: its owner is told that a restart is missing.
 */
export async function connectCompanions(
  serverId: string,
  { signal, onStage }: CompanionOptions,
): Promise<void> {
  const server = await getServerRecord(serverId);
  const isPlayed = getOnlinePlayersForServer(serverId).length > 0;
  if (!server || !restartReasonOf(server) || isPlayed || signal?.aborted || !isServerActive(serverId)) return;
  onStage?.(stageOf('restartingForTunnels'));
  const restarted = await restart(serverId);
  // The server's state shows why it has ended.
  if (!restarted.success) console.error('[Creation] The server did not restart:', restarted.error);
}
