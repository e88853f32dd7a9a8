import type { IncomingHttpHeaders } from 'node:http';

/*
 * All outside services share one time limit for each operation that a user waits for. The host measures the time, and
 * tells a control service in this header how much is left, so that retries end in time.
 */

export const BUDGET_HEADER = 'x-outside-budget-ms';

/** The header with the remaining time for outside services; no header without a limit. */
export const budgetHeaders = (msLeft: number | undefined): Readonly<Record<string, string>> =>
  msLeft === undefined || msLeft === Number.POSITIVE_INFINITY
    ? {}
    : { [BUDGET_HEADER]: String(Math.max(0, Math.floor(msLeft))) };

/** The limit in a request's headers in milliseconds, or undefined. */
export function readBudget(headers: IncomingHttpHeaders): number | undefined {
  const given = headers[BUDGET_HEADER];
  return typeof given === 'string' && /^\d{1,9}$/.test(given) ? Number(given) : undefined;
}
