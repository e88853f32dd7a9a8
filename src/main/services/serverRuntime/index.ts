export * from './live';
export { registerServerRunHandlers } from './run/handlers';
export { type StartContext, type StartedGame, startMcServerWithSecurity } from './run/javaSecurity';
export { claimFreePort, getAvailablePort, releaseListenPort } from './run/listenPort';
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
} from './run/servers';
export { syncSettings } from './run/settings';
