/*
 * Wraps whatever made the preparation or start of a server fail in one retryable error that
 * carries the server's id.
 */
import { messageOf } from '#node/errors';
import type { AppError } from '#shared/types/result';
import type { Creation } from './creationSteps';

const explain = (creation: Creation, cause: unknown): AppError => ({
  type: 'SERVER/SERVER_PREPARATION_FAILED',
  message: messageOf(cause),
  context: { serverId: creation.server.id },
  retryable: true,
  cause,
});
export const explainPreparation = explain;
export const explainStart = explain;
