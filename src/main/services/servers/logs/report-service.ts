/*
 * Sends a set of named logs to a web service and returns the link to them. The logs are first
 * filtered, measured and redacted; then a report is opened with their names, and each log is
 * uploaded in turn under the id of that report. Errors of the two network steps become a
 * FailureError, while errors of the preparation leave shareLogs unchanged because it runs before
 * the try block.
 */
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { services } from '#node/services';
import { upload } from '#node/upload';
import { application } from '../../../application';
import { redactLog } from './redaction';

/**
 * Compared with the UTF-8 bytes of each log before redaction, not with the total of the report.
 */
const MAX_LOG_SIZE_BYTES = 25 * 1024 * 1024;
const REPORT_DAYS = 30;

/** Log texts by name, in display order. */
export type Logs = ReadonlyMap<string, string>;

interface LogReport {
  readonly reportId: string;
  readonly viewUrl: string;
}

/** The response of the service to a new report. Logs without an entry use the default upload. */
interface OpenedReport {
  readonly success?: unknown;
  readonly report_id?: unknown;
  readonly view_url?: unknown;
  readonly upload_urls?: Readonly<
    Record<
      string,
      { readonly url?: string; readonly method?: string; readonly headers?: Record<string, string> }
    >
  >;
}

/**
 * Gives undefined for a body that is not JSON, such as an HTML page, and for a message that is
 * empty or not a string.
 */
function messageIn(body: string): string | undefined {
  try {
    const message: unknown = JSON.parse(body)?.message;
    return typeof message === 'string' && message ? message : undefined;
  } catch {
    return undefined;
  }
}

function refusalOfService(error: unknown): FailureError {
  // Such an error already names its reason, as logReportRefused from openReport does, and must not
  // be wrapped as logNotShared.
  if (error instanceof FailureError) return error;
  if (error instanceof HttpError) {
    if (error.status === 429) return new FailureError('logSharingLimited');
    if (error.status === 413) return new FailureError('logRefusedForSize');
    const detail = messageIn(error.body);
    if (detail) return new FailureError('unexpected', { detail });
  }
  return new FailureError('logNotShared', { detail: messageOf(error) }, { cause: error });
}

async function readyToShare(logs: Logs): Promise<Logs> {
  const ready = new Map<string, string>();
  for (const [name, log] of logs) {
    if (!log.trim()) continue;
    const bytes = Buffer.byteLength(log);
    if (bytes > MAX_LOG_SIZE_BYTES) {
      // One byte above the limit is shown as "25.0", because the size is rounded to one decimal.
      throw new FailureError('logTooLarge', { log: name, size: (bytes / 1024 / 1024).toFixed(1) });
    }
    ready.set(name, log);
  }
  if (ready.size === 0) throw new FailureError('logsEmpty');
  // Starts after all sizes are checked, so a log that is too large fails before any redaction.
  // Setting an existing key keeps its place in the map.
  for (const [name, log] of ready) ready.set(name, await redactLog(log));
  return ready;
}

async function openReport(site: string, logs: Logs, meta: Readonly<Record<string, unknown>>) {
  const opened = (await requestJson(`${site}/api/reports/init`, {
    method: 'POST',
    body: {
      logs: [...logs.keys()],
      app_version: application.version,
      os: process.platform,
      custom_meta: meta,
      expires_after_days: REPORT_DAYS,
    },
  })) as OpenedReport | undefined;
  // A missing answer becomes an empty object and so ends as logReportRefused instead of a
  // TypeError.
  const { success, report_id, view_url, upload_urls = {} } = opened ?? {};
  if (!success || !report_id) throw new FailureError('logReportRefused');
  const reportId = String(report_id);
  const viewUrl = typeof view_url === 'string' && view_url ? view_url : `${site}/${reportId}`;
  return { reportId, viewUrl, uploads: upload_urls };
}

/**
 * Uploads redacted logs to the report service, where everyone with the link can read them.
 */
export async function shareLogs(logs: Logs, meta: Readonly<Record<string, unknown>>): Promise<LogReport> {
  const site = services().logReports.replace(/\/$/, '');
  if (!site) throw new FailureError('logServiceNotSetUp');
  const ready = await readyToShare(logs);
  try {
    const { reportId, viewUrl, uploads } = await openReport(site, ready, meta);
    for (const [name, log] of ready) {
      // Encoding keeps a name with a slash in one path segment: "wizard/installation" becomes
      // "wizard%2Finstallation".
      const usual = `${site}/api/reports/${encodeURIComponent(reportId)}/upload/${encodeURIComponent(name)}`;
      const {
        url = usual,
        method,
        headers = { 'content-type': 'text/plain; charset=utf-8' },
      } = uploads[name] ?? {};
      // The buffer's length counts bytes; the string's length would be too small for text such as
      // "früh".
      const content = Buffer.from(log);
      await upload(url, content, content.length, { method, headers });
    }
    return { reportId, viewUrl };
  } catch (error) {
    throw refusalOfService(error);
  }
}
