/*
 * Starts the game and joins a server: installs the mods, passes the player's sign-in to the launcher and chooses
 * how to connect.
 */
import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { getCachedFabricVersions } from './fabric-versions';
import { keepInstanceOfChangedServers } from './instance-folder';
import { Launches, type LaunchWorkflow } from './launches';

export { removeAccountFile } from './account-file';
export {
  checkAccess,
  chooseAddress,
  chooseLoader,
  endGame,
  ensureNarratorDisabled,
  findJava,
  findLauncher,
  type Launch,
  openSession,
  prepareMods,
  removeSignIn,
  startGame,
  writeSignIn,
} from './launch';

let launches: Launches | undefined;

export function registerClientLauncherHandlers({ workflow }: { readonly workflow: LaunchWorkflow }): void {
  const own = new Launches(workflow);
  launches = own;
  keepInstanceOfChangedServers();
  handle(IPC_CHANNELS.LAUNCH_CLIENT, (_event, options) => own.start(options ?? {}));
  handle(IPC_CHANNELS.CLIENT_LAUNCH_CANCEL, () => own.cancel());
  handle(IPC_CHANNELS.GET_LATEST_CACHED_FABRIC_VERSION, (_event, { minecraftVersion }) =>
    getCachedFabricVersions(minecraftVersion).then(
      (versions) => ({ success: true, versions }) as const,
      (error) => ({ success: false, message: messageOf(error) }) as const,
    ),
  );
}

/** Whether a launch is still being prepared. */
export const isGameLaunching = (): boolean => launches?.isPreparing ?? false;

/**
 * Cancels a launch in preparation and waits for games that the player has cancelled. A running game
 * continues without the application.
 */
export const endLaunchPreparation = async (): Promise<void> => launches?.settle();

/** Sends the launch in preparation to a page that has reloaded. */
export const sendClientLaunch = (): void => launches?.sendState();
