import type { Failure } from '#shared/texts/failures';
import { classifyPlayitError } from '../tunnel-service';
import { tunnelsSnapshot } from './cache';

/** What a player is told of a failure of anything that was done with tunnels. Who pays already has no plan to buy. */
export function tunnelFailureOf(error: unknown): Failure {
  const { failure } = classifyPlayitError(error);
  return failure.code === 'tunnelLimitReached' && tunnelsSnapshot().meta.hasPremium
    ? { code: 'tunnelsAllUsed', values: {} }
    : failure;
}
