export { ensureCleanLogs } from './current-log';
export { settleRestore } from './cut-short-restore';
export { registerServerRunHandlers } from './handlers';
export {
  claimFreePort,
  claimPortBeside,
  claimRelayPort,
  getAvailablePort,
  portBeside,
  releaseListenPort,
} from './listen-port';
export type { Run, StartReason } from './run';
export { endOf } from './run-end';
export type { ServerRoads } from './runner';
export {
  cancelStartingServer,
  cleanServerProcesses,
  endServiceOfFolder,
  isServerActive,
  restartExistingServer,
  restartScheduled,
  serversForTray,
  startExistingServer,
  startNewServer,
  startScheduled,
  startServersOnLaunch,
  stopAllServers,
  stopExistingServer,
} from './servers';
export { syncFolder, syncSettings } from './settings';
export {
  addFloodgate,
  blameJava,
  bringFolderInLine,
  checkFolder,
  checkMods,
  endLeftoverGame,
  findJava,
  greet,
  launchGame,
  noteGame,
  noteVersion,
  noteWhatRan,
  takePorts,
  tellStage,
  versionPlayed,
} from './starting';
