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
} from './mcServerClient';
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
} from './mcServerManager';
export { killJavaProcessesForDir, killOrphanedPlayitProcesses, killProcessTree } from './procUtils';
