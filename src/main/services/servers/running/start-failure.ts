import { analyticsService } from '../../app/analytics';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';

/** A start that cannot succeed until the user changes something about the server. */
export class StartFailure extends Error {
  constructor(
    readonly code: 'SERVER_NOT_FOUND' | 'JAVA_PATH_INVALID',
    message: string,
    /** What the user reads beyond the message. */
    readonly advice = '',
    readonly context: Readonly<Record<string, unknown>> = {},
  ) {
    super(message);
  }
}

/** Files the failure and answers under which id. */
export function fileStartFailure(serverId: string, failure: StartFailure): string {
  const correlationId = generateCorrelationId('launch');
  errorRingBufferService.recordFailure({
    category: 'server_launch',
    code: failure.code,
    correlationId,
    error: failure,
    context: { serverId, ...failure.context },
  });
  void analyticsService.track('server_start_failed', {
    serverId,
    correlation_id: correlationId,
    error: failure.code.toLowerCase(),
    error_categories: ['unknown'],
  });
  return correlationId;
}
