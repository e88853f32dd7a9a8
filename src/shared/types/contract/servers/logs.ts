import type { PlainResult } from '../../result';
import type { Request } from '../request';

export type LogCategory = 'log' | 'crash-report';

/** A log file of a server or of its Java. */
export interface ServerLogFile {
  readonly name: string;
  readonly path: string;
  readonly sizeBytes: number;
  /** Milliseconds since the epoch. */
  readonly modifiedTime: number;
  /** The log of the current or last run. */
  readonly isCurrent: boolean;
  readonly isCompressed: boolean;
  readonly category: LogCategory;
}

/** The requested last part of a log file. */
export interface LogText {
  readonly content: string;
  /** True when the file is too large and only its last part was read. */
  readonly truncated: boolean;
  /** The number of lines in the part that was read. `content` contains fewer when only the last ones were requested. */
  readonly lineCount: number;
}

/** The address of a shared log, which anyone with the address can read. */
export type LogReportResult = PlainResult<{ readonly reportId: string; readonly viewUrl: string }>;

type NamedLogs = Readonly<Record<string, string>>;

export interface ShareServerLogOptions {
  /** Shared instead of the file. */
  readonly customContent?: string;
  readonly serverName?: string;
  readonly serverType?: string;
  /** Further logs by their names. */
  readonly extraLogs?: NamedLogs;
  /** Additional metadata for the log's page. */
  readonly customMeta?: Readonly<Record<string, unknown>>;
}

export interface UploadAppLogsOptions {
  readonly serverId?: string;
  /** Adds the current log of that server. */
  readonly includeServerLog?: boolean;
  readonly extraLogs?: NamedLogs;
}

export interface ServerLogsRequests {
  /** The current log first, then the others from new to old. */
  LIST_SERVER_LOG_FILES: Request<
    [serverId: string],
    { readonly success: boolean; readonly error?: string; readonly files: readonly ServerLogFile[] }
  >;
  /** `lastLines` limits the number of lines from the end. */
  READ_SERVER_LOG_FILE: Request<
    [serverId: string, fileName: string, category?: LogCategory, lastLines?: number],
    PlainResult<LogText>
  >;
  SHARE_SERVER_LOG: Request<
    [serverId: string, fileName: string, category?: LogCategory, options?: ShareServerLogOptions],
    LogReportResult
  >;
  /** Shares the application's logs for support. */
  UPLOAD_APP_LOGS: Request<[options?: UploadAppLogsOptions], LogReportResult>;
}
