export {
  authHeaders,
  type ConsoleRelayOptions,
  type GameOutput,
  McServerHttpError,
  mcDelete,
  mcGet,
  mcPost,
  mcPut,
  type RequestLimits,
  relayConsoleWs,
  relayPerformanceWs,
} from './mc-server-client';
export {
  getMcConnectionForDir,
  getMcConnectionForServerId,
  getMcServerProcessDebugState,
  getOrSpawnMcConnectionForDir,
  getOrSpawnMcConnectionForServerId,
  type McServerConnection,
  type McServerConnectionOfServer,
  type McServerProcessState,
  spawnMcServerForDir,
  stopAllMcServers,
  stopMcServerForDir,
} from './mc-server-manager';
export { killJavaProcessesForDir, killOrphanedPlayitProcesses, killProcessTree } from './proc-utils';
