import { messageOf } from '#node/errors';
import type { AppError } from '#shared/types/result';
import type { ServerErrorInfo } from '#shared/types/server-error-info';
import { getLogCacheForServer } from '../live';
import type { Creation } from './creation-steps';
import {
  buildErrorLineProps,
  buildServerErrorProps,
  classifyPrepError,
  classifyServerError,
  LOG_TAIL_LINES,
  ServerSetupErrors,
} from './errors';
import { FolderRefusal } from './server-folder';

const consoleOf = ({ server }: Creation) => getLogCacheForServer(server.id).slice(-LOG_TAIL_LINES);

const contextOf = ({ server }: Creation) => ({
  serverId: server.id,
  serverType: server.serverType,
  version: server.version ?? '',
});

/** Nobody has to search for the cause of a refusal: it says itself what to do. */
function explainRefusal({ message }: FolderRefusal): ServerErrorInfo {
  const [category, title] = ['invalid_path', 'Invalid server path'];
  return {
    categories: [category],
    matchedLines: [],
    primaryCategory: category,
    title,
    description: message,
    descriptions: [{ category, title, description: message }],
  };
}

/** Why the files of a server could not be prepared. */
export function explainPreparation(creation: Creation, cause: unknown): AppError {
  const lines = consoleOf(creation);
  const info =
    cause instanceof FolderRefusal ? explainRefusal(cause) : classifyPrepError(lines, messageOf(cause));
  const context = {
    ...contextOf(creation),
    serverDirectory: creation.server.serverPath,
    ...buildErrorLineProps(info, lines),
    error_info: info,
  };
  return ServerSetupErrors.serverPreparationFailed(context, cause);
}

/** Why a prepared server did not start. Where the console tells nothing, the player reads the failure itself. */
export async function explainStart(creation: Creation, cause: unknown): Promise<AppError> {
  const { server } = creation;
  const logLines = consoleOf(creation);
  const rawError = messageOf(cause);
  const told = classifyServerError(logLines, rawError);
  // A full disk stops a first start as it stops a download.
  const info = told.primaryCategory === 'unknown' ? classifyPrepError([], rawError) : told;
  const context = {
    ...contextOf(creation),
    ...(await buildServerErrorProps({ server, logLines, rawError })),
    error_info: info,
  };
  const error = ServerSetupErrors.serverStartFailed(context, cause);
  return info.primaryCategory === 'unknown' ? { ...error, userMessage: rawError } : error;
}
