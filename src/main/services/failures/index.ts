import { application } from '../../application';
import { analyticsService } from '../analytics';
import { ErrorTrackingService } from './errorTracking';
import { ErrorRingBufferService } from './ringBuffer';
import { wrapIpcWith } from './wrapIpc';

export { generateCorrelationId } from './correlationId';
export { redactText } from './redaction';
export type { ErrorRingEntry } from './ringBuffer';
export { GenericError } from './wrapIpc';
export { ErrorRingBufferService, ErrorTrackingService };

export const errorRingBufferService = new ErrorRingBufferService(
  application.userDataDir,
  application.version,
);

export const errorTracker = new ErrorTrackingService(errorRingBufferService, analyticsService);

/** Registers a handler that answers with a `Result`; what it throws becomes one, too. */
export const wrapIpc = wrapIpcWith(errorTracker);
