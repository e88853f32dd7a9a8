/*
 * From the press on Join to the game: the launcher is started with the right mods, the player's sign-in and the way to the
 * server. The order of the steps stands in `src/main/roads/launch-game.ts`.
 */
import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { getCachedFabricVersions } from './fabric-versions';
import { Launches, type LaunchRoad } from './launches';

export { removeAccountFile } from './account-file';
export {
  checkAccess,
  chooseLoader,
  endGame,
  ensureNarratorDisabled,
  findJava,
  findLauncher,
  findWay,
  type Launch,
  openSession,
  prepareMods,
  removeSignIn,
  startGame,
  writeSignIn,
} from './launch';

let launches: Launches | undefined;

export function registerClientLauncherHandlers({ road }: { readonly road: LaunchRoad }): void {
  const own = new Launches(road);
  launches = own;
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
 * Ends a launch that is still being prepared, and waits for what the player has cancelled. A game that is being played
 * goes on without the application.
 */
export const endLaunchPreparation = async (): Promise<void> => launches?.settle();

/** Tells a page that was loaded anew of the launch that is being prepared. */
export const sendClientLaunch = (): void => launches?.tellPage();
