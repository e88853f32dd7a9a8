export {
  askService,
  authHeaders,
  type ConsoleRelayOptions,
  type McServerConnection,
  McServerHttpError,
  relayConsoleWs,
  relayPerformanceWs,
} from './mc-server-client';
export {
  getMcConnectionForDir,
  getMcConnectionForServerId,
  getMcServerProcessDebugState,
  getOrSpawnMcConnectionForDir,
  getOrSpawnMcConnectionForServerId,
  type McServerConnectionOfServer,
  type McServerProcessState,
  spawnMcServerForDir,
  stopAllMcServers,
  stopMcServerForDir,
} from './mc-server-manager';
export { killJavaProcessesForDir, killOrphanedPlayitProcesses, killProcessTree } from './proc-utils';
