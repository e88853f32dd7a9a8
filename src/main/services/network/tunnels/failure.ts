import type { Failure } from '#shared/texts/failures';
import { classifyPlayitError, needsUser } from '../tunnel-service';
import { tunnelsSnapshot } from './cache';

/** What a player is told of a failure of anything that was done with tunnels. */
export function tunnelFailureOf(error: unknown): Failure {
  const { failure } = classifyPlayitError(error);
  const { hasPremium, agentFailure } = tunnelsSnapshot().meta;
  // Who pays already has no plan to buy.
  if (failure.code === 'tunnelLimitReached' && hasPremium) return { code: 'tunnelsAllUsed', values: {} };
  // The service waits for an agent that cannot come.
  const isAgentKeptOut = failure.code === 'tunnelAgentNotReady' && needsUser(agentFailure);
  return isAgentKeptOut && agentFailure ? agentFailure : failure;
}
