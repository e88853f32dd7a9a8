import { messageOf } from '#node/errors';
import type { Step } from '#node/steps';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { wrapIpc } from '../../app/failures';
import { folderJournal } from '../folders';
import { onServerListChange } from '../list';
import { getAvailablePort } from '../running';
import type { Creation } from './creation-steps';
import { cancelCreation, createServer } from './creations';
import { registerPropertiesChannels } from './properties-channels';
import { foldersOf } from './server-folder';
import { retryTunnels } from './tunnels';

export {
  addToList,
  beginFolder,
  type Creation,
  chooseVersion,
  endPrograms,
  fillFolder,
  findJava,
  protectLog,
  removeFolder,
  startFirstTime,
  trackSuccess,
  writeSettings,
} from './creation-steps';
export { broadcastRunningCreations, endCreations } from './creations';
export { classifierFor, type Patterns, redactPii } from './errors';
export { addOwnJars, checkOwnFiles } from './own-files';
export { runMcCreateWithStream } from './preparation';
export { beginServerFolder, discardServerFolder, settleFolderWork } from './server-folder';
export { giveTunnels } from './tunnels';

export interface CreationParts {
  /** What a new server goes through until it stands in the list. */
  readonly road: readonly Step<Creation>[];
}

/** Answers what the window wants of servers that do not exist yet. */
export function registerMinecraftHandlers({ road }: CreationParts): void {
  wrapIpc(IPC_CHANNELS.WIZARD_RUN_CREATION_PIPELINE, (_event, request) => createServer(request, road));
  handle(IPC_CHANNELS.WIZARD_RETRY_TUNNEL_PROVISION, (_event, request) => retryTunnels(request));
  registerPropertiesChannels();
  handle(IPC_CHANNELS.GET_AVAILABLE_PORT, (_event, wanted) => getAvailablePort(wanted));
  handle(IPC_CHANNELS.CANCEL_SERVER_STARTUP, async (_event, { serverId }) => {
    await cancelCreation(serverId);
    return { success: true };
  });
  onServerListChange((servers) =>
    folderJournal
      .finishCreations(foldersOf(servers))
      .catch((error) =>
        console.error('Failed to prune pending unfinished server directories:', messageOf(error)),
      ),
  );
}
