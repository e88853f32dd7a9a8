import type { AppError } from '#shared/types/result';
import type { AnalyticsService } from '../analytics';
import { redactDetails, redactText } from '../redaction';
import { generateCorrelationId } from './correlation-id';
import type { ErrorRingBufferService } from './ring-buffer';

interface Kind {
  readonly category: string;
  readonly idPrefix: string;
}

const KINDS: Readonly<Record<string, Kind>> = {
  server: { category: 'server_launch', idPrefix: 'launch' },
  backup: { category: 'backup', idPrefix: 'backup' },
  playit: { category: 'tunnel_setup', idPrefix: 'tunnel' },
  mod: { category: 'mod_install', idPrefix: 'op' },
  update: { category: 'update', idPrefix: 'op' },
};
const OTHER: Kind = { category: 'general', idPrefix: 'op' };

/** "SERVER/JAR_DOWNLOAD_FAILED" is the code "jar_download_failed" of the domain "server". */
function splitType(type: string): readonly [domain: string, code: string] {
  if (!type.includes('/')) return ['unknown', type];
  const [domain = '', code = ''] = type.toLowerCase().split('/');
  return [domain, code];
}

/** Records unexpected failures in the failure log, and as an analytics event if the user allows it. */
export class ErrorTrackingService {
  constructor(
    private readonly failures: ErrorRingBufferService,
    private readonly analytics: AnalyticsService,
  ) {}

  async capture(error: AppError): Promise<void> {
    const [domain, code] = splitType(error.type);
    const { category, idPrefix } = KINDS[domain] ?? OTHER;
    const given = error.context.correlationId ?? error.context.correlation_id;
    const correlationId = typeof given === 'string' && given ? given : generateCorrelationId(idPrefix);
    const { context, cause, message } = error;
    this.failures.recordFailure({
      category,
      code,
      correlationId,
      // A cause that is an error or a text says more than the failure; any other value says less.
      error: cause instanceof Error || typeof cause === 'string' ? cause : message,
      context,
    });

    const { analyticsEnabled, os, appVersion } = await this.analytics.getAnalyticsData();
    if (!analyticsEnabled) return;
    // The analytics service reads `version` as the version of the application.
    const { version, ...details } = redactDetails(context);
    await this.analytics.track(`${domain}_error`, {
      correlation_id: correlationId,
      domain,
      code,
      full_code: error.type.toLowerCase(),
      operation: 'unknown',
      phase: 'unknown',
      os: os || 'unknown',
      app_version: appVersion || 'unknown',
      retryable: error.retryable ?? null,
      message: redactText(error.userMessage ?? message),
      ...details,
      ...(version !== undefined && { minecraft_version: version }),
    });
  }
}
