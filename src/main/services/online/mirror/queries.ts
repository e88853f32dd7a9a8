import type { RetryOptions } from '#node/retry';
import { inGroups } from '#node/side-by-side';
import type { BackendFilter, BackendRow, SupabaseQuery } from '#shared/types/contract/online/data';
import { backendClient, readAllPages, withSupabaseRetry } from '../backend';
import { cleanRow } from './clean-rows';
import { isMirrored, keyOf } from './kinds';

/** So many values fit into one filter of a live channel, and their ids into an address. */
const VALUES_AT_ONCE = 100;

/** Names come from the window too, and stand in addresses. */
function checkName(name: string): void {
  if (!/^\w+$/.test(name)) throw new Error(`Not the name of a table or column: ${name}`);
}

/** Long lists of values, in portions. */
function portions(filter: BackendFilter): readonly BackendFilter[] {
  const { operator, value } = filter;
  if (operator !== 'in' || !Array.isArray(value) || value.length <= VALUES_AT_ONCE) return [filter];
  return inGroups([...new Set(value)], VALUES_AT_ONCE).map((values) => ({ ...filter, value: values }));
}

async function runOnce(query: SupabaseQuery, retryOptions?: RetryOptions): Promise<readonly BackendRow[]> {
  const { table, select = '*', filters = [], orderBy, limit } = query;
  const client = await backendClient();
  if (!client) throw new Error('There is no account service');
  for (const name of [table, ...filters.map(({ column }) => column)]) checkName(name);
  const request = () => {
    let request = client.from(table).select(typeof select === 'string' ? select : select.join(','));
    for (const { column, operator, value } of filters) {
      if (operator === 'in') request = request.in(column, Array.isArray(value) ? value : [value]);
      else request = request.filter(column, operator, value);
    }
    return request;
  };
  const readPart = () => {
    const ordered = orderBy
      ? request().order(orderBy.column, { ascending: orderBy.ascending !== false })
      : request();
    return limit ? ordered.limit(limit) : ordered;
  };
  const readPage = (from: number, to: number) =>
    (isMirrored(table) ? keyOf(table) : [])
      .reduce((sorted, column) => sorted.order(column), request())
      .range(from, to);
  const isWhole = isMirrored(table) && !orderBy && !limit;
  const rows = isWhole
    ? await readAllPages<BackendRow>(readPage, retryOptions)
    : (((await withSupabaseRetry(readPart, retryOptions)).data ?? []) as unknown as readonly BackendRow[]);
  return rows.map((row) => cleanRow(table, row));
}

/** Reads the rows that match. Every value is sent as a value: no text of a user changes what is asked for. */
export async function runQuery(
  query: SupabaseQuery,
  retryOptions?: RetryOptions,
): Promise<readonly BackendRow[]> {
  const { filters = [], orderBy, limit } = query;
  const long = orderBy || limit ? -1 : filters.findIndex((filter) => portions(filter).length > 1);
  const longFilter = filters[long];
  if (!longFilter) return runOnce(query, retryOptions);
  const answers = portions(longFilter).map((portion) =>
    runQuery({ ...query, filters: filters.with(long, portion) }, retryOptions),
  );
  return (await Promise.all(answers)).flat();
}

/** What a live channel listens to, as the backend wants it: one filter, in as many parts as its values need. */
export function channelFilters(
  table: string,
  [first]: readonly BackendFilter[],
): readonly (string | undefined)[] {
  checkName(table);
  if (!first) return [undefined];
  checkName(first.column);
  return portions(first).map(({ column, operator, value }) => {
    const values = (Array.isArray(value) ? value : [value]).map(String);
    const unfit = values.find((text) => !/^[\w:.+-]+$/.test(text));
    if (unfit !== undefined) throw new Error(`Changes cannot be filtered by ${unfit}`);
    return `${column}=${operator}.${Array.isArray(value) ? `(${values.join(',')})` : values.join()}`;
  });
}
