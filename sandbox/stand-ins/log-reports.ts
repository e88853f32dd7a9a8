/*
 * Keeps shared logs in memory. A client first creates a report and gets its id, then uploads each
 * log under a key of its own, and a reader gets all logs of the report as one text. Uploading or
 * reading with an unknown id gives a 404.
 */
import { StandIn } from '../stand-in';

interface Report {
  readonly meta: Readonly<Record<string, unknown>>;
  readonly logs: Map<string, string>;
}

/** The product's service for shared logs. Anyone with the address of a log can read it. */
export function logReports() {
  const reports = new Map<string, Report>();
  const standIn = new StandIn(
    'log reports',
    {
      'POST /api/reports/init': ({ body }) => {
        // Ids are 1, 2, 3 and so on, unique as long as nothing is removed from the map.
        const id = String(reports.size + 1);
        reports.set(id, { meta: JSON.parse(body.toString()), logs: new Map() });
        return { json: { success: true, report_id: id } };
      },
      'PUT /api/reports/:id/upload/:key': ({ body }, { id = '', key = '' }) => {
        const report = reports.get(id);
        if (!report) return { status: 404, json: { message: 'No such report' } };
        // A second upload with the same key replaces the text but keeps its place in the order.
        report.logs.set(key, body.toString());
        return { json: { success: true } };
      },
      'GET /:id': (_request, { id = '' }) => {
        const logs = reports.get(id)?.logs;
        if (!logs) return { status: 404 };
        return { body: [...logs].map(([key, text]) => `===== ${key} =====\n${text}\n`).join('\n') };
      },
    },
    (url) => ({ logReports: url }),
  );
  return Object.assign(standIn, { reports });
}
