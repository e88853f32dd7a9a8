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
export { tunnelFailureOf } from './failure';
export { openHostTunnels } from './first-tunnels';
export { registerTunnelHandlers } from './handlers';
export { noteMissingTunnels, removeLostTunnels } from './missing-tunnels';
export {
  companionTunnelOf,
  restartReasonOf,
  voiceAddressOf,
  withRestartReportedLater,
} from './outdated-companions';
export { provideTunnels, type TunnelsWanted } from './provision';
export { accountMetaOf, fetchAgentData } from './refresh';
export {
  closeStaleTunnels,
  closeTunnels,
  hasOwnAddress,
  isTunnelOfOriginal,
  openTunnels,
  serverPortOf,
  setCompanion,
  tunnelsOfOtherServers,
  waitForClosedTunnels,
} from './server-tunnels';
