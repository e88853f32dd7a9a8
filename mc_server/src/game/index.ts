/*
 * Loading this module joins the game to the rest of the service: each console line goes to the
 * running game as a command, and a shutdown lets that game save and end. Otherwise it only
 * re-exports.
 */
import { connectGameInput } from '../console';
import { onShutdown } from '../shutdown';
import { sendServerCommand, shutdownCleanup } from './lifecycle';

export { writeEulaFile } from './eula';
export { type LaunchedGame, provideJavaRuntimes, watchGame } from './hooks';
export { hasBedrockProgram } from './launch';
export { endLeftoverGame } from './leftover';
export {
  findGamePid,
  getServerProcess,
  isGameInBackground,
  isServerRunning,
  reportOrphanedState,
  sendServerCommand,
  serializeLifecycle,
  stopServerAndWait,
} from './lifecycle';
export { registerCoreRoutes } from './routes';
export { scriptEnvironment } from './script-environment';
export { managedStartScript } from './start-script';

connectGameInput(sendServerCommand);
onShutdown(shutdownCleanup);
