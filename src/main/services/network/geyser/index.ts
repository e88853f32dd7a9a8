/*
 * Geyser lets Bedrock players join a Java server. The control service writes its settings, which depend on the
 * ports and the tunnel of the server.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { addGeyser } from './add';
import { fetchGeyserFile } from './downloads';
import { checkGeyserConfigHealthForServer, repatchGeyserConfigForServer } from './repair';

export { configureGeyser } from './configure';

/**
 * The downloads only fetch a file to the target the window names, while the setup and the two
 * config handlers work on a stored server by its id.
 */
export function registerGeyserHandlers(): void {
  // Setup answers with the warnings it collected, so a resolved request may still have something
  // to tell the user.
  handlePlain(IPC_CHANNELS.SETUP_PAPER_GEYSER, async (_event, { serverId }) => ({
    warnings: await addGeyser(serverId),
  }));
  // The message is put together only after the download has resolved; a failed one rejects before
  // there is an answer.
  handlePlain(IPC_CHANNELS.DOWNLOAD_GEYSER_JAR, async (_event, target) => ({
    jarPath: await fetchGeyserFile('geyser', target),
    message: 'Geyser JAR downloaded successfully',
  }));
  handlePlain(IPC_CHANNELS.DOWNLOAD_FLOODGATE_JAR, async (_event, target) => ({
    jarPath: await fetchGeyserFile('floodgate', target),
    message: 'Floodgate JAR downloaded successfully',
  }));
  handlePlain(IPC_CHANNELS.DOWNLOAD_GEYSER_OPTIONAL_PACK, async (_event, target) => ({
    packPath: await fetchGeyserFile('optionalPack', target),
    message: 'GeyserOptionalPack downloaded successfully',
  }));
  // Errors come back as a refusal inside the answer, because the check catches them itself.
  handle(IPC_CHANNELS.CHECK_GEYSER_CONFIG_HEALTH, (_event, { serverId }) =>
    checkGeyserConfigHealthForServer(serverId),
  );
  handle(IPC_CHANNELS.REPATCH_GEYSER_CONFIG, (_event, request) => repatchGeyserConfigForServer(request));
}
