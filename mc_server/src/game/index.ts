import { connectGameInput } from '../console';
import { onShutdown } from '../shutdown';
import { sendServerCommand, shutdownCleanup } from './lifecycle';

export { writeEulaFile } from './eula';
export {
  type GameWatcher,
  type JavaRuntimes,
  type LaunchedGame,
  provideJavaRuntimes,
  watchGame,
} from './hooks';
export { isBedrockServer } from './launch';
export { endLeftoverGame } from './leftover';
export {
  findGamePid,
  getServerProcess,
  isServerRunning,
  killServerProcess,
  reportOrphanedState,
  sendServerCommand,
  serializeLifecycle,
  startGameServer,
  stopGameServer,
  stopServerAndWait,
} from './lifecycle';
export { registerCoreRoutes } from './routes';
export { managedStartScript } from './start-script';

connectGameInput(sendServerCommand);
onShutdown(shutdownCleanup);
