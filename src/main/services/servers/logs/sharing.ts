/*
 * Gathers the logs of a server or of the application and passes them with metadata to shareLogs,
 * which redacts and uploads them. Both ways build a map from name to text, whose order is the
 * display order and in which a later log replaces an earlier one of the same name. They differ
 * when a log is missing: sharing a server log then fails, while the application's report carries a
 * text in its place. Both run inside toPlainResult, so errors thrown on the way become part of the
 * answer.
 */
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { codeOf, messageOf } from '#node/errors';
import { toPlainResult } from '#node/failure';
import { formatDiagnosticsMarkdown } from '#shared/rules/diagnostics-markdown';
import type {
  LogCategory,
  LogReportResult,
  ShareServerLogOptions,
  UploadAppLogsOptions,
} from '#shared/types/contract/servers/logs';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import { appConsoleLogger } from '../../app/app-log';
import { collectSystemDiagnosticsReport } from '../../app/diagnostics';
import { getServerRecord } from '../list';
import { getLogCacheForServer } from '../live';
import { readLogEnd, readServerLogFile } from './reading';
import { type Logs, shareLogs } from './report-service';

/**
 * The metadata of the application's report looks for this name to tell whether a server log is
 * attached.
 */
const SERVER_LOG = 'minecraft';
const CURRENT_LOG = 'latest.log';
const SOME_SERVER = 'Minecraft Server';

type NamedLog = readonly [name: string, log: string];

/** Adds extra logs; one with the same name replaces the earlier log. */
const withExtraLogs = (
  logs: readonly NamedLog[],
  extraLogs: Readonly<Record<string, unknown>> = {},
): Map<string, string> =>
  new Map([
    ...logs,
    ...Object.entries(extraLogs).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1].trim() !== '',
    ),
  ]);

/**
 * A log file of a server. The current log comes with the last lines of the console: some games write no log file, and
 * none writes everything to it.
 */
async function readLogs(
  { id, serverPath = '' }: StoredServer,
  fileName: string,
  category?: LogCategory,
): Promise<readonly NamedLog[]> {
  const read = await readServerLogFile(serverPath, fileName, category);
  // Console lines belong to the current log only; an older file such as "2026-12-21-1.log.gz" is
  // shared alone.
  const consoleLines = fileName === CURRENT_LOG ? getLogCacheForServer(id).join('\n') : '';
  // A file with only white space counts as missing here. The console text may be empty in the
  // returned list, because shareLogs leaves blank logs out.
  if (read.success && read.content.trim()) {
    return [
      [SERVER_LOG, read.content],
      ['console', consoleLines],
    ];
  }
  if (consoleLines.trim()) return [[SERVER_LOG, consoleLines]];
  // A file that was read but is blank has no error of its own, so it gets a general one.
  throw new Error(read.success ? 'Failed to read log file' : read.error);
}

interface FoundLogs {
  readonly logs: readonly NamedLog[];
  readonly serverName?: string;
  readonly serverType?: string;
}

async function findLogs(serverId: string, fileName: string, category?: LogCategory): Promise<FoundLogs> {
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) throw new Error('Server not found');
  const logs = await readLogs(server, fileName, category);
  return { logs, serverName: server.name, serverType: server.serverType };
}

/** Uploads a server log and returns its link. */
export function shareServerLog(
  serverId: string,
  fileName: string,
  category: LogCategory = 'log',
  { customContent, customMeta, extraLogs, serverName, serverType }: ShareServerLogOptions = {},
): Promise<LogReportResult> {
  const share = async () => {
    // Thrown inside the callback, so that the caller gets an answer with the error and not an
    // exception.
    if (!serverId || !fileName) throw new Error('Server ID and file name are required');
    // Custom content needs no known server, so the id is not looked up. A single space also counts
    // as content here and is refused later, when no log with text remains.
    const serverLogs: FoundLogs = customContent
      ? { logs: [[SERVER_LOG, customContent]] }
      : await findLogs(serverId, fileName, category);
    // Names from the options win over the stored ones, and customMeta comes last, so it can
    // replace any field above it, such as the category.
    return shareLogs(withExtraLogs(serverLogs.logs, extraLogs), {
      server_name: serverName || serverLogs.serverName || SOME_SERVER,
      server_type: serverType || serverLogs.serverType || 'vanilla',
      file_name: fileName,
      category,
      ...customMeta,
    });
  };
  return toPlainResult(share);
}

async function readTunnelLog(): Promise<string> {
  // A missing file gives an empty text and so the notice below. Other errors become the text of
  // the log, so the report shows why it is absent. Reading only the end keeps a long log below the
  // upload limit.
  const log = await readLogEnd(join(application.userDataDir, 'playit.log')).catch((error) =>
    codeOf(error) === 'ENOENT' ? '' : `Failed to read playit.log: ${messageOf(error)}`,
  );
  return log.trim()
    ? stripVTControlCharacters(log)
    : '[Playit] No Playit agent log found on disk or Playit has not been started.';
}

/** The logs of the application, in display order. If one cannot be read, the others are still uploaded. */
const APP_LOGS: Readonly<Record<string, () => Promise<string>>> = {
  diagnostics: async () => formatDiagnosticsMarkdown(await collectSystemDiagnosticsReport()),
  application: () => appConsoleLogger.getConsoleOutput(),
  playit: readTunnelLog,
};

/** The current logs of a server with the server's name; undefined for an unknown server. */
async function readCurrentLogs(
  serverId: string,
): Promise<{ readonly name: string; readonly logs: readonly NamedLog[] } | undefined> {
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) return undefined;
  const { name = SOME_SERVER } = server;
  const missing: NamedLog = [SERVER_LOG, `[Server Log] No latest.log found for server ${name}.`];
  // Any error of readLogs leads to the placeholder, but a file or console lines with text are
  // preferred to it.
  return { name, logs: await readLogs(server, CURRENT_LOG).catch(() => [missing]) };
}

/** Uploads the application's logs for support. */
export function uploadAppLogs({
  serverId,
  includeServerLog,
  extraLogs,
}: UploadAppLogsOptions = {}): Promise<LogReportResult> {
  const upload = async () => {
    // The logs are read at the same time, yet Promise.all returns them in the order of APP_LOGS.
    const own = await Promise.all(
      Object.entries(APP_LOGS).map(async ([name, read]) => [name, await read()] as const),
    );
    const logs = withExtraLogs(own, extraLogs);
    const server =
      includeServerLog && serverId
        ? await readCurrentLogs(serverId).catch((error) => {
            // A failed lookup of the server costs only its logs; the application's own logs are
            // still sent.
            console.warn(
              '[QuorlLogsApi] Failed to attach server latest.log to app report:',
              messageOf(error),
            );
            return undefined;
          })
        : undefined;
    // Set after the extra logs, so the server's own text wins if an extra log is also called
    // "minecraft".
    for (const [name, log] of server?.logs ?? []) logs.set(name, log);
    return shareLogs(logs satisfies Logs, {
      type: 'app-support-diagnostics',
      has_server_log: logs.has(SERVER_LOG),
      ...(server && { attached_server_name: server.name }),
    });
  };
  return toPlainResult(upload);
}
