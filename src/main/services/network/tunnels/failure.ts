import type { Failure } from '#shared/texts/failures';
import { classifyPlayitError, needsUserAction } from '../tunnel-service';
import { tunnelsSnapshot } from './cache';

/** The failure that the user sees after an error of a tunnel operation. */
export function tunnelFailureOf(error: unknown): Failure {
  const { failure } = classifyPlayitError(error);
  const { hasPremium, agentFailure } = tunnelsSnapshot().meta;
  // Users who pay already cannot buy a larger plan.
  if (failure.code === 'tunnelLimitReached' && hasPremium) return { code: 'tunnelsAllUsed', values: {} };
  // The service waits for the agent, which cannot connect until the user acts.
  const isAgentKeptOut = failure.code === 'tunnelAgentNotReady' && needsUserAction(agentFailure);
  return isAgentKeptOut && agentFailure ? agentFailure : failure;
}
