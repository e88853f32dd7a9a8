import { endGameIn, gameRunningIn } from '#node/game-process';
import { checkWorldsAreFree } from '#node/open-worlds';
import { config } from '../configuration';
import { addLine } from '../console';

/**
 * Ends a game that another service left running in this folder, because two games must never write to one world. The
 * console of such a game is lost, so a signal makes it save and end. Throws when the world is still in use
 * afterwards.
 */
export async function endLeftoverGame(): Promise<void> {
  const { serverDir } = config();
  if (await gameRunningIn(serverDir)) {
    addLine('[mc_server] This server still runs from before. It has to save and end first.');
    await endGameIn(serverDir);
  }
  await checkWorldsAreFree(serverDir);
}
