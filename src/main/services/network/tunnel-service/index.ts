import { PlayitApiService } from './client';
import { PlayitTaskQueue } from './queue';

export type { AgentRundata, ListedTunnel, PlayitAnswer, TunnelDetails, TunnelList } from './answers';
export { PlayitApiService } from './client';
export {
  accountObstacle,
  classifyPlayitError,
  inWords,
  isTransientPlayitNetworkError,
  isWorthAnotherTry,
  needsUser,
  PlayitApiError,
  type PlayitErrorInfo,
  playitFailure,
  toUserFriendlyPlayitError,
} from './errors';
export { PlayitTaskQueue, type TaskOptions } from './queue';

export const playitApiService = new PlayitApiService();
export const playitQueue = new PlayitTaskQueue();
