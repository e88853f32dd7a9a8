import { endGameIn, gameRunningIn } from '#node/game-process';
import { checkWorldsAreFree } from '#node/held-worlds';
import { config } from '../configuration';
import { addLine } from '../console';

/**
 * Ends a game that another service left running in this folder, so that never two write one world. Its console is
 * lost with that service; a signal makes it save and end. Fails while there is a game that nobody here can end.
 */
export async function endLeftoverGame(): Promise<void> {
  const { serverDir } = config();
  if (await gameRunningIn(serverDir)) {
    addLine('[mc_server] This server still runs from before. It is asked to save and end first.');
    await endGameIn(serverDir);
  }
  await checkWorldsAreFree(serverDir);
}
