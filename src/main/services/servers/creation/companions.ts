import { errorOf } from '#node/failure';
import { isGeyserConfigManaged, isGeyserServer } from '#shared/rules/crossplay';
import { type Stage, stageOf } from '#shared/texts/stages';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { ServerRecord } from '#shared/types/server-record';
import { provideVoiceTunnel } from '../../network/voice-chat';
import { getServerRecord } from '../list';
import { getOnlinePlayersForServer } from '../live';
import { isServerActive, restartExistingServer, startExistingServer } from '../running';
import { isPortTaken } from './creation-steps';

/*
 * A server's companions are Geyser and the voice chat, which listen on ports of their own beside it.
 */

interface CompanionOptions {
  readonly region?: string;
  readonly signal?: AbortSignal;
  readonly onStage?: (stage: Stage) => void;
}

/** Geyser and the voice chat read their public address only at a start. */
const needsRestart = (server: ServerRecord): boolean =>
  (server.tunnels ?? []).some(
    ({ mainBedrock, mainVoiceChat }) =>
      mainVoiceChat || (mainBedrock && isGeyserServer(server) && isGeyserConfigManaged(server)),
  );

/** If another program takes the port during the restart, a normal start finds the next free one. */
async function restart(serverId: string): Promise<StartResult> {
  const restarted = await restartExistingServer(serverId);
  const lostPort = !restarted.success && isPortTaken(serverId, restarted);
  return lostPort ? startExistingServer(serverId) : restarted;
}

/**
 * Connects Geyser and the voice chat of a server to its new tunnels. Returns the failure if that was not possible. A
 * server with players is not restarted; the next start applies the change.
 */
export async function connectCompanions(
  serverId: string,
  { region, signal, onStage }: CompanionOptions,
): Promise<unknown> {
  let missing: unknown;
  await provideVoiceTunnel(serverId, { region, signal }).catch((error) => {
    missing = error;
  });
  const server = await getServerRecord(serverId);
  const isPlayed = getOnlinePlayersForServer(serverId).length > 0;
  if (!server || !needsRestart(server) || isPlayed || signal?.aborted || !isServerActive(serverId)) {
    return missing;
  }
  onStage?.(stageOf('restartingForTunnels'));
  const restarted = await restart(serverId);
  if (!restarted.success) return restarted.failure ? errorOf(restarted.failure) : new Error(restarted.error);
  return missing;
}
