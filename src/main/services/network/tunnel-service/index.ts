/* Calls Playit, the service whose tunnels let players join from the internet. */
import { PlayitApiService } from './client';
import { PlayitTaskQueue } from './queue';

export type { AgentRundata, ListedTunnel, PlayitAnswer, TunnelDetails, TunnelList } from './answers';
export { PlayitApiService } from './client';
export {
  accountFailureOf,
  classifyPlayitError,
  isRetryable,
  isTransientPlayitNetworkError,
  needsUserAction,
  PlayitApiError,
  type PlayitErrorInfo,
  playitFailure,
  toUserFriendlyPlayitError,
  withPlayerMessage,
} from './errors';
export { PlayitTaskQueue, type TaskOptions } from './queue';

/**
 * The key lives in the instance, so callers have to share this one. Its calls fail at once until
 * `expectAgentKey` or `setAgentKey` is called.
 */
export const playitApiService = new PlayitApiService();
/**
 * Tasks keep their order only within one queue.
 */
export const playitQueue = new PlayitTaskQueue();
