import type { PrepareRequest } from '#shared/types/prepare-request';
import type { OnStage } from '../jars';

/**
 * Fills this service's folder with one type of server. Reports its stages, throws errors with a text for the player,
 * and stops as soon as the signal is aborted. Starts and other jobs wait for a preparation, so a preparation must not
 * wait for them.
 */
export type Preparation = (request: PrepareRequest, onStage: OnStage, signal: AbortSignal) => Promise<void>;
