/*
 * Connects the window's requests about new servers to the code that carries them out, and
 * re-exports what other parts of the program use from this folder. The step lists are handed in by
 * the caller and passed on to createServer, which serves both full creation and mere preparation.
 * Registration also subscribes to the server list, so that the journal of unfinished folders
 * follows its changes.
 */
import { messageOf } from '#node/errors';
import { errorOf } from '#node/failure';
import type { Step } from '#node/steps';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { failure, type Result, success } from '#shared/types/result';
import { handle } from '../../../channels';
import { wrapIpc } from '../../app/failures';
import { noteMissingTunnels } from '../../network/tunnels';
import { folderJournal } from '../folders';
import { findServer, onServerListChange } from '../list';
import { getAvailablePort, startExistingServer } from '../running';
import type { Creation } from './creation-steps';
import { cancelCreation, createServer, followCreation } from './creations';
import { explainStart } from './explain';
import { registerPropertiesChannels } from './properties-channels';
import { foldersOf } from './server-folder';
import { retryTunnels } from './tunnels';

export {
  addToList,
  applyLog4jFix,
  beginFolder,
  type Creation,
  chooseVersion,
  fillFolder,
  findJava,
  removeFolder,
  startFirstTime,
  stopPrograms,
  trackSuccess,
  updateRunningGameMods,
  writeSettings,
} from './creation-steps';
export { broadcastCreations, endCreations } from './creations';
export {
  buildServerContentProps,
  classifierFor,
  classifyServerError,
  findNeededJava,
  type Patterns,
  redactPii,
} from './errors';
export { freeBackupFolder } from './new-server';
export { runMcCreateWithStream } from './preparation';
export { beginServerFolder, discardServerFolder, finishInterruptedFolderWork } from './server-folder';
export { createTunnels } from './tunnels';
export { addUserJars, checkUserFiles, copyUserJars } from './user-files';

export interface CreationParts {
  /** All steps that create a server. */
  readonly workflow: readonly Step<Creation>[];
  /** Only the steps that prepare the folder. */
  readonly preparation: readonly Step<Creation>[];
}

/**
 * Starts a server already in the list and explains a failure in the same way as a failed first
 * start.
 */
async function startAndExplain(serverId: string): Promise<Result<{ readonly message: string }>> {
  // The record is read before the start, so the explanation describes the server as it was then.
  const server = await findServer(serverId);
  const started = await startExistingServer(serverId);
  if (started.success) return success({ message: 'Server started' });
  // An unsuccessful start arrives as a result, not as a thrown error. It becomes an error again
  // because explainStart expects a cause; with only a text, the explanation has to rely on that
  // text and the console.
  const cause = started.failure ? errorOf(started.failure) : new Error(started.error);
  return failure(await explainStart({ server }, cause));
}

export function registerMinecraftHandlers({ workflow, preparation }: CreationParts): void {
  wrapIpc(IPC_CHANNELS.WIZARD_RUN_CREATION_PIPELINE, (_event, request) => createServer(request, workflow));
  wrapIpc(IPC_CHANNELS.WIZARD_FOLLOW_CREATION, (_event, { serverId }) => followCreation(serverId));
  handle(IPC_CHANNELS.WIZARD_RETRY_TUNNEL_PROVISION, (_event, request) => retryTunnels(request));
  wrapIpc(IPC_CHANNELS.SERVER_PREPARE_FILES, (_event, request) => createServer(request, preparation));
  wrapIpc(IPC_CHANNELS.SERVER_START, (_event, { serverId }) => startAndExplain(serverId));
  wrapIpc(IPC_CHANNELS.WIZARD_CONTINUE_WITHOUT_TUNNEL, async (_event, { serverId }) => {
    // The record itself is not needed, but if the lookup rejects, nothing is noted for this id.
    await findServer(serverId);
    await noteMissingTunnels(serverId, undefined);
    return success({ serverId });
  });
  registerPropertiesChannels();
  handle(IPC_CHANNELS.GET_AVAILABLE_PORT, (_event, port) => getAvailablePort(port));
  // Success is reported whatever cancelCreation answers; its answer travels separately as isKept.
  handle(IPC_CHANNELS.CANCEL_SERVER_STARTUP, async (_event, { serverId }) => {
    return { success: true, isKept: await cancelCreation(serverId) };
  });
  // Each change passes the folders of the servers now listed to the journal. A failure is only
  // logged, because no request is waiting for it and the rejection would otherwise go unhandled.
  onServerListChange((servers) =>
    folderJournal
      .finishCreations(foldersOf(servers))
      .catch((error) =>
        console.error('Failed to prune pending unfinished server directories:', messageOf(error)),
      ),
  );
}
