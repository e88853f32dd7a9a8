import type { FailureError } from '#node/failure';
import type { FailureCode } from '#shared/texts/failures';
import { analyticsService } from '../../app/analytics';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';

/** Failures of a start that cannot succeed until the user changes something, as the failure log names them. */
const FILED: Readonly<Partial<Record<FailureCode, string>>> = {
  serverNotFound: 'SERVER_NOT_FOUND',
  javaNotFound: 'JAVA_PATH_INVALID',
};

/** Files such a failure, and returns under which id. */
export function fileStartFailure(serverId: string, error: FailureError): string | undefined {
  const code = FILED[error.failure.code];
  if (!code) return undefined;
  const correlationId = generateCorrelationId('launch');
  errorRingBufferService.recordFailure({
    category: 'server_launch',
    code,
    correlationId,
    error,
    context: { serverId, ...error.failure.values },
  });
  void analyticsService.track('server_start_failed', {
    serverId,
    correlation_id: correlationId,
    error: code.toLowerCase(),
    error_categories: ['unknown'],
  });
  return correlationId;
}
