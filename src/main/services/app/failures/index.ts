import { application } from '../../../application';
import { analyticsService } from '../analytics';
import { ErrorTrackingService } from './error-tracking';
import { ErrorRingBufferService } from './ring-buffer';
import { wrapIpcWith } from './wrap-ipc';

export { generateCorrelationId } from './correlation-id';
export { GenericError } from './wrap-ipc';
export { ErrorRingBufferService, ErrorTrackingService };

export const errorRingBufferService = new ErrorRingBufferService(
  application.userDataDir,
  application.version,
);

export const errorTracker = new ErrorTrackingService(errorRingBufferService, analyticsService);

/** Registers a handler that answers with a `Result`. Errors that the handler throws become a `Result` too. */
export const wrapIpc = wrapIpcWith(errorTracker);
