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

interface CompanionsWanted {
  readonly region?: string;
  readonly signal?: AbortSignal;
  readonly onStage?: (stage: Stage) => void;
}

/** Geyser and the voice chat read only at a start through which tunnels their players come. */
const needsRestart = (server: ServerRecord): boolean =>
  (server.tunnels ?? []).some(
    ({ mainBedrock, mainVoiceChat }) =>
      mainVoiceChat || (mainBedrock && isGeyserServer(server) && isGeyserConfigManaged(server)),
  );

/** Its port is free in between. Should another program take it, a start finds the next one. */
async function restart(serverId: string): Promise<StartResult> {
  const restarted = await restartExistingServer(serverId);
  const isOutrun = !restarted.success && isPortTaken(serverId, restarted);
  return isOutrun ? startExistingServer(serverId) : restarted;
}

/**
 * Lets the players of a server that has just got its tunnels find Geyser and the voice chat, too. Answers why some of
 * them may not. Nobody is thrown out for it: who plays already, plays on, and the next start makes up for it.
 */
export async function connectCompanions(
  serverId: string,
  { region, signal, onStage }: CompanionsWanted,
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
