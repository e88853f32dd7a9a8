import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { wrapIpc } from '../../app/failures';
import { onServerListChange } from '../list';
import { getAvailablePort } from '../running';
import { cancelCreation, createServer } from './creations';
import { registerPropertiesChannels } from './properties-channels';
import { prunePendingUnfinishedServerDirectories } from './unfinished-folders';

export { broadcastRunningCreations, endCreations } from './creations';
export { runUnfinishedServerCleanupOnStartup } from './server-folder';

/** Answers what the window wants of servers that do not exist yet. */
export function registerMinecraftHandlers(): void {
  wrapIpc(IPC_CHANNELS.WIZARD_RUN_CREATION_PIPELINE, (_event, request) => createServer(request));
  registerPropertiesChannels();
  handle(IPC_CHANNELS.GET_AVAILABLE_PORT, (_event, wanted) => getAvailablePort(wanted));
  handle(IPC_CHANNELS.CANCEL_SERVER_STARTUP, async (_event, { serverId }) => {
    await cancelCreation(serverId);
    return { success: true };
  });
  onServerListChange((servers) =>
    prunePendingUnfinishedServerDirectories(servers).catch((error) =>
      console.error('Failed to prune pending unfinished server directories:', messageOf(error)),
    ),
  );
}
