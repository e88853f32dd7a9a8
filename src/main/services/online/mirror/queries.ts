import { inGroups } from '#node/map-concurrently';
import type { RetryOptions } from '#node/retry';
import type { BackendFilter, BackendRow, SupabaseQuery } from '#shared/types/contract/online/data';
import { backendClient, readAllPages, withSupabaseRetry } from '../backend';
import { cleanRow } from './clean-rows';
import { isMirrored, keyOf } from './kinds';

/** More values do not fit into a channel filter or a request's address. */
const MAX_VALUES = 100;

/** Table and column names also come from the window, and become part of addresses. */
function checkName(name: string): void {
  if (!/^\w+$/.test(name)) throw new Error(`Not the name of a table or column: ${name}`);
}

/** Splits a long list of values into several filters. */
function splitValues(filter: BackendFilter): readonly BackendFilter[] {
  const { operator, value } = filter;
  if (operator !== 'in' || !Array.isArray(value) || value.length <= MAX_VALUES) return [filter];
  return inGroups([...new Set(value)], MAX_VALUES).map((values) => ({ ...filter, value: values }));
}

async function runOnce(query: SupabaseQuery, retryOptions?: RetryOptions): Promise<readonly BackendRow[]> {
  const { table, select = '*', filters = [], orderBy, limit } = query;
  const client = await backendClient();
  if (!client) throw new Error('There is no account service');
  for (const name of [table, ...filters.map(({ column }) => column)]) checkName(name);
  const buildRequest = () => {
    let request = client.from(table).select(typeof select === 'string' ? select : select.join(','));
    for (const { column, operator, value } of filters) {
      if (operator === 'in') request = request.in(column, Array.isArray(value) ? value : [value]);
      else request = request.filter(column, operator, value);
    }
    return request;
  };
  const readPart = () => {
    const ordered = orderBy
      ? buildRequest().order(orderBy.column, { ascending: orderBy.ascending !== false })
      : buildRequest();
    return limit ? ordered.limit(limit) : ordered;
  };
  const readPage = (from: number, to: number) =>
    (isMirrored(table) ? keyOf(table) : [])
      .reduce((sorted, column) => sorted.order(column), buildRequest())
      .range(from, to);
  const isWhole = isMirrored(table) && !orderBy && !limit;
  const rows = isWhole
    ? await readAllPages<BackendRow>(readPage, retryOptions)
    : (((await withSupabaseRetry(readPart, retryOptions)).data ?? []) as unknown as readonly BackendRow[]);
  return rows.map((row) => cleanRow(table, row));
}

/** Reads the rows that match a query. Values are passed separately, so that a user's text cannot change the query. */
export async function runQuery(
  query: SupabaseQuery,
  retryOptions?: RetryOptions,
): Promise<readonly BackendRow[]> {
  const { filters = [], orderBy, limit } = query;
  // The parts of a split query have no common order or limit.
  const longIndex = orderBy || limit ? -1 : filters.findIndex((filter) => splitValues(filter).length > 1);
  const longFilter = filters[longIndex];
  if (!longFilter) return runOnce(query, retryOptions);
  const answers = splitValues(longFilter).map((portion) =>
    runQuery({ ...query, filters: filters.with(longIndex, portion) }, retryOptions),
  );
  return (await Promise.all(answers)).flat();
}

/**
 * The filters for a live channel. The backend supports one filter per channel, with a limited number of values, so a
 * subscription also receives changes that only its first filter matches.
 */
export function channelFilters(
  table: string,
  [first]: readonly BackendFilter[],
): readonly (string | undefined)[] {
  checkName(table);
  if (!first) return [undefined];
  checkName(first.column);
  return splitValues(first).map(({ column, operator, value }) => {
    const values = (Array.isArray(value) ? value : [value]).map(String);
    const invalid = values.find((text) => !/^[\w:.+-]+$/.test(text));
    if (invalid !== undefined) throw new Error(`Changes cannot be filtered by ${invalid}`);
    return `${column}=${operator}.${Array.isArray(value) ? `(${values.join(',')})` : values.join()}`;
  });
}
