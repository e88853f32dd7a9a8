import type { FailureError } from '#node/failure';
import type { FailureCode } from '#shared/texts/failures';
import { analyticsService } from '../../app/analytics';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';

/** Start failures that are recorded for support, with their codes in the failure log. */
const RECORDED_CODES: Readonly<Partial<Record<FailureCode, string>>> = {
  serverNotFound: 'SERVER_NOT_FOUND',
  javaNotFound: 'JAVA_PATH_INVALID',
};

/** Records a start failure and returns its id, or undefined for failures that are not recorded. */
export function recordStartFailure(serverId: string, error: FailureError): string | undefined {
  const code = RECORDED_CODES[error.failure.code];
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
