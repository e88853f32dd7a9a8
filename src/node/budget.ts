import type { IncomingHttpHeaders } from 'node:http';

/*
 * Everything outside this computer shares one time limit for each piece of work that somebody waits for. The host
 * measures it; a control service learns from this header how much of it is left, so that its retries end with it.
 */

export const BUDGET_HEADER = 'x-outside-budget-ms';

/** The header for a request that may wait this long for outside services; none where nothing limits it. */
export const budgetHeaders = (msLeft: number | undefined): Readonly<Record<string, string>> =>
  msLeft === undefined || msLeft === Number.POSITIVE_INFINITY
    ? {}
    : { [BUDGET_HEADER]: String(Math.max(0, Math.floor(msLeft))) };

/** What a request allows, in milliseconds; undefined when it sets no limit. */
export function readBudget(headers: IncomingHttpHeaders): number | undefined {
  const given = headers[BUDGET_HEADER];
  return typeof given === 'string' && /^\d{1,9}$/.test(given) ? Number(given) : undefined;
}
