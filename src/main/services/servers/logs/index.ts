/*
 * Connects the log functions to the channels that windows call. For listing and reading, a window
 * sends a server id, and the folder comes from the server's record; errors on the way become
 * results with `success: false`. Sharing and uploading are passed on unchanged.
 */
import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { getServerRecord } from '../list';
import { listServerLogFiles } from './files';
import { readServerLogFile } from './reading';
import { shareServerLog, uploadAppLogs } from './sharing';

const NO_FOLDER = 'Server path not found';

export { redactLog } from './redaction';

export function registerServerLogsHandlers(): void {
  handle(IPC_CHANNELS.LIST_SERVER_LOG_FILES, async (_event, serverId) => {
    // A refusal carries an empty list too, so `files` is there in either case.
    const refuse = (error: string) => ({ success: false, error, files: [] });
    if (!serverId) return refuse('Server ID is required');
    try {
      const serverPath = (await getServerRecord(serverId))?.serverPath;
      return serverPath ? { success: true, files: await listServerLogFiles(serverPath) } : refuse(NO_FOLDER);
    } catch (error) {
      return refuse(messageOf(error));
    }
  });
  handle(IPC_CHANNELS.READ_SERVER_LOG_FILE, async (_event, serverId, fileName, category, lastLines) => {
    const refuse = (error: string) => ({ success: false, error }) as const;
    if (!serverId || !fileName) return refuse('Server ID and file name are required');
    try {
      const serverPath = (await getServerRecord(serverId))?.serverPath;
      // Without `await`, a rejection would bypass the `catch` below. An omitted category or line
      // count gets its default in `readServerLogFile`.
      return serverPath
        ? await readServerLogFile(serverPath, fileName, category, lastLines)
        : refuse(NO_FOLDER);
    } catch (error) {
      return refuse(messageOf(error));
    }
  });
  // Nothing is checked or caught here, so a rejection goes on to `handle`.
  handle(IPC_CHANNELS.SHARE_SERVER_LOG, (_event, serverId, fileName, category, options) =>
    shareServerLog(serverId, fileName, category, options),
  );
  handle(IPC_CHANNELS.UPLOAD_APP_LOGS, (_event, options) => uploadAppLogs(options));
}
