import type { Failure } from '#shared/texts/failures';
import { classifyPlayitError } from '../tunnel-service';

export {
  broadcastTunnels,
  getAgentId,
  getTunnelInfo,
  onTunnelsChange,
  removeTunnel,
  setAgentId,
  setTunnelGlobalMeta,
  setTunnelsAuthoritative,
  tunnelsSnapshot,
  upsertTunnel,
} from './cache';
export { deleteTunnel, switchTunnel, updateTunnelPort } from './changes';
export { createAndPollForTunnelDetails } from './creation';
export { resolvePlayitCreationRegion } from './creation-region';
export { registerTunnelHandlers } from './handlers';
export { provideTunnels, type TunnelsWanted } from './provision';
export { fetchAgentData } from './refresh';
export {
  closeStrayTunnels,
  closeTunnels,
  notePortBeside,
  openTunnels,
  portsBehindOtherTunnels,
  serverPortOf,
  tunnelsClosed,
} from './server-tunnels';

/** What a player is told of a failure of anything that was done with tunnels. */
export const tunnelFailureOf = (error: unknown): Failure => classifyPlayitError(error).failure;
