/*
 * Bedrock players come to a Java server through Geyser. Its settings follow the ports and the tunnel of its server; the
 * control service writes them.
 */
import { plainAnswer, refusalOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { addGeyser } from './add';
import { fetchGeyserFile } from './downloads';
import { checkGeyserConfigHealthForServer, repatchGeyserConfigForServer } from './repair';

export { placeGeyser } from './place';

export function registerGeyserHandlers(): void {
  handle(IPC_CHANNELS.SETUP_PAPER_GEYSER, async (_event, { serverId }) => {
    try {
      return { success: true, warnings: await addGeyser(serverId) };
    } catch (error) {
      return refusalOf(error);
    }
  });
  handle(IPC_CHANNELS.DOWNLOAD_GEYSER_JAR, (_event, { targetPath }) =>
    plainAnswer(async () => {
      await fetchGeyserFile('geyser', targetPath);
      return { jarPath: targetPath, message: 'Geyser JAR downloaded successfully' };
    }),
  );
  handle(IPC_CHANNELS.DOWNLOAD_FLOODGATE_JAR, (_event, { targetPath }) =>
    plainAnswer(async () => {
      await fetchGeyserFile('floodgate', targetPath);
      return { jarPath: targetPath, message: 'Floodgate JAR downloaded successfully' };
    }),
  );
  handle(IPC_CHANNELS.DOWNLOAD_GEYSER_OPTIONAL_PACK, (_event, { targetPath }) =>
    plainAnswer(async () => {
      await fetchGeyserFile('optionalPack', targetPath);
      return { packPath: targetPath, message: 'GeyserOptionalPack downloaded successfully' };
    }),
  );
  handle(IPC_CHANNELS.CHECK_GEYSER_CONFIG_HEALTH, (_event, { serverId }) =>
    checkGeyserConfigHealthForServer(serverId),
  );
  handle(IPC_CHANNELS.REPATCH_GEYSER_CONFIG, (_event, request) => repatchGeyserConfigForServer(request));
}
