export { ensureCleanLogs } from './current-log';
export { registerServerRunHandlers } from './handlers';
export { finishInterruptedRestore, finishRestoreBeforeStart, settleRestore } from './interrupted-restore';
export {
  claimCompanionPort,
  claimPortForNewServer,
  claimRelayPort,
  getAvailablePort,
  getCompanionPort,
  releaseListenPort,
} from './listen-port';
export { followRestore, followWorldVersion, isTooOldForWorldOf } from './restored-record';
export type { Run, StartReason } from './run';
export { runOutcome } from './run-end';
export type { ServerWorkflows } from './runner';
export {
  cancelStartingServer,
  cleanServerProcesses,
  endServiceOfFolder,
  isServerActive,
  pauseServer,
  restartExistingServer,
  restartScheduled,
  serversForTray,
  startExistingServer,
  startNewServer,
  startScheduled,
  startServersOnLaunch,
  stopAllServers,
  stopExistingServer,
  withServerStopped,
} from './servers';
export { syncFolder, syncSettings } from './settings';
export {
  addFloodgate,
  checkFolder,
  checkMods,
  claimServerPorts,
  detectIncompatibleJava,
  endLeftoverGame,
  findJava,
  findOtherLoader,
  launchGame,
  recordRunningGame,
  reportStage,
  saveGameVersion,
  saveJavaOfScript,
  saveLoader,
  saveStart,
  sendGreeting,
  syncServerFolder,
  versionPlayed,
} from './starting';
