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
import { application } from '../../../application';
import { appConsoleLogger } from '../../app/app-log';
import { collectSystemDiagnosticsReport } from '../../app/diagnostics';
import { getServerRecord } from '../list';
import { readLogEnd, readServerLogFile } from './reading';
import { type Logs, shareLogs } from './report-service';

const SERVER_LOG = 'minecraft';
const SOME_SERVER = 'Minecraft Server';

/** Adds extra logs; one with the same name replaces the earlier log. */
const withExtraLogs = (
  logs: readonly (readonly [name: string, log: string])[],
  extraLogs: Readonly<Record<string, unknown>> = {},
): Map<string, string> =>
  new Map([
    ...logs,
    ...Object.entries(extraLogs).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1].trim() !== '',
    ),
  ]);

interface FoundLog {
  readonly content: string;
  readonly serverName?: string;
  readonly serverType?: string;
}

async function findLog(serverId: string, fileName: string, category?: LogCategory): Promise<FoundLog> {
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) throw new Error('Server not found');
  const read = await readServerLogFile(server.serverPath, fileName, category);
  if (!read.success) throw new Error(read.error);
  if (!read.content) throw new Error('Failed to read log file');
  return { content: read.content, serverName: server.name, serverType: server.serverType };
}

/** Uploads a server log and returns its link. */
export function shareServerLog(
  serverId: string,
  fileName: string,
  category: LogCategory = 'log',
  { customContent, customMeta, extraLogs, serverName, serverType }: ShareServerLogOptions = {},
): Promise<LogReportResult> {
  const share = async () => {
    if (!serverId || !fileName) throw new Error('Server ID and file name are required');
    const found: FoundLog = customContent
      ? { content: customContent }
      : await findLog(serverId, fileName, category);
    return shareLogs(withExtraLogs([[SERVER_LOG, found.content]], extraLogs), {
      server_name: serverName || found.serverName || SOME_SERVER,
      server_type: serverType || found.serverType || 'vanilla',
      file_name: fileName,
      category,
      ...customMeta,
    });
  };
  return toPlainResult(share);
}

async function readTunnelLog(): Promise<string> {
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

/** The current log of a server with the server's name; undefined for an unknown server. */
async function readCurrentLog(
  serverId: string,
): Promise<{ readonly name: string; readonly log: string } | undefined> {
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) return undefined;
  const { name = SOME_SERVER, serverPath } = server;
  const read = await readServerLogFile(serverPath, 'latest.log');
  const log = read.success && read.content.trim() ? read.content : undefined;
  return { name, log: log ?? `[Server Log] No latest.log found for server ${name}.` };
}

/** Uploads the application's logs for support. */
export function uploadAppLogs({
  serverId,
  includeServerLog,
  extraLogs,
}: UploadAppLogsOptions = {}): Promise<LogReportResult> {
  const upload = async () => {
    const own = await Promise.all(
      Object.entries(APP_LOGS).map(async ([name, read]) => [name, await read()] as const),
    );
    const logs = withExtraLogs(own, extraLogs);
    const server =
      includeServerLog && serverId
        ? await readCurrentLog(serverId).catch((error) => {
            console.warn(
              '[QuorlLogsApi] Failed to attach server latest.log to app report:',
              messageOf(error),
            );
            return undefined;
          })
        : undefined;
    if (server) logs.set(SERVER_LOG, server.log);
    return shareLogs(logs satisfies Logs, {
      type: 'app-support-diagnostics',
      has_server_log: logs.has(SERVER_LOG),
      ...(server && { attached_server_name: server.name }),
    });
  };
  return toPlainResult(upload);
}
