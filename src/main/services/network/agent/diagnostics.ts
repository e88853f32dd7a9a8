import { timeLimit } from '#node/cancellation';
import { FAILURES } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';
import type { AgentDiagnostics } from '#shared/types/contract/app/diagnostics';
import { getAgentId, tunnelsSnapshot } from '../tunnels';
import { agentKeys, agentProcess, readAccount } from './agent';

const TIMEOUT_MS = 2500;

/** The state of the agent for support reports. Never fails. */
export async function agentDiagnostics(): Promise<AgentDiagnostics> {
  if (getAgentId() === null && (await agentKeys.read().catch(() => undefined))) {
    await readAccount(timeLimit(TIMEOUT_MS)).catch(() => {});
  }
  const { tunnels, meta } = tunnelsSnapshot();
  const { agentFailure } = meta;
  const { isAlive, pid, startedAt, lastError, lastExit } = agentProcess;
  return {
    isRunning: isAlive,
    ...(pid !== undefined && { pid }),
    agentId: getAgentId(),
    accountStatus: meta.accountStatus ?? null,
    agentType: meta.agentType ?? null,
    tunnelCount: tunnels.length,
    // An agent that could not be started has no output of its own.
    lastError: lastError ?? (agentFailure ? formatPhrase(FAILURES, agentFailure) : null),
    lastExit,
    uptimeSeconds: startedAt === undefined ? null : Math.round((Date.now() - startedAt) / 1000),
  };
}

/** The last lines of the agent's output. */
export const agentLog = (): readonly string[] => agentProcess.log.lines;
