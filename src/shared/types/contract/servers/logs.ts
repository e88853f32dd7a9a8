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
}
