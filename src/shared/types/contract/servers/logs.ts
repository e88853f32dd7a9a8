import type { PlainResult } from '../../result';
import type { Request } from '../request';

export type LogCategory = 'log' | 'crash-report';

/** A file in which a server, or the Java below it, has written down what happened. */
export interface ServerLogFile {
  readonly name: string;
  readonly path: string;
  readonly sizeBytes: number;
  /** Milliseconds since the epoch. */
  readonly modifiedTime: number;
  /** The log of the current run, or of the last one. */
  readonly isCurrent: boolean;
  readonly isCompressed: boolean;
  readonly category: LogCategory;
}

/** The end of a log file, as far back as was asked for. */
export interface LogText {
  readonly content: string;
  /** The file is too large to be read whole: nothing before its last part was looked at. */
  readonly truncated: boolean;
  /** The lines of the part that was looked at. `content` holds fewer when only the last ones were wanted. */
  readonly lineCount: number;
}

/** Where shared logs can be read, by everybody who has the address. */
export type LogReportResult = PlainResult<{ readonly reportId: string; readonly viewUrl: string }>;

type NamedLogs = Readonly<Record<string, string>>;

export interface ShareServerLogOptions {
  /** Shared in place of the file. */
  readonly customContent?: string;
  readonly serverName?: string;
  readonly serverType?: string;
  /** Further logs by their names. */
  readonly extraLogs?: NamedLogs;
  /** What else the page is told about the log. */
  readonly customMeta?: Readonly<Record<string, unknown>>;
}

export interface UploadAppLogsOptions {
  readonly serverId?: string;
  /** Adds the current log of that server. */
  readonly includeServerLog?: boolean;
  readonly extraLogs?: NamedLogs;
}

export interface ServerLogsRequests {
  /** The current log first, then the newest. */
  LIST_SERVER_LOG_FILES: Request<
    [serverId: string],
    { readonly success: boolean; readonly error?: string; readonly files: readonly ServerLogFile[] }
  >;
  /** `lastLines`: no more than so many of its last lines. */
  READ_SERVER_LOG_FILE: Request<
    [serverId: string, fileName: string, category?: LogCategory, lastLines?: number],
    PlainResult<LogText>
  >;
  SHARE_SERVER_LOG: Request<
    [serverId: string, fileName: string, category?: LogCategory, options?: ShareServerLogOptions],
    LogReportResult
  >;
  /** The logs of the application, for those who help with it. */
  UPLOAD_APP_LOGS: Request<[options?: UploadAppLogsOptions], LogReportResult>;
}
