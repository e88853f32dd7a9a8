import type { PrepareRequest } from '#shared/types/prepare-request';
import type { OnStage } from '../jars';

/**
 * Fills this service's folder with one type of server. It tells its stages, fails with a text for the player, and
 * stops its work as soon as the signal is aborted. No start and no other job runs beside it, so it must not wait for
 * one.
 */
export type Preparation = (request: PrepareRequest, onStage: OnStage, signal: AbortSignal) => Promise<void>;
