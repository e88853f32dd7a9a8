export { registerServerRunHandlers } from './handlers';
export { type StartContext, type StartedGame, startMcServerWithSecurity } from './java-security';
export { claimFreePort, getAvailablePort, releaseListenPort } from './listen-port';
export {
  cancelStartingServer,
  cleanServerProcesses,
  endServiceOfFolder,
  isServerActive,
  restartExistingServer,
  serversForTray,
  startExistingServer,
  startNewServer,
  startServersOnLaunch,
  stopAllServers,
  stopExistingServer,
} from './servers';
export { syncSettings } from './settings';
