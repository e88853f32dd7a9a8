import type { RetryOptions } from '#node/retry';
import type {
  BackendFetch,
  BackendFilter,
  BackendRow,
  FetchedRows,
} from '#shared/types/contract/online/data';
import { backendClient } from '../backend';
import { runQuery } from './queries';
import { beginRead, getSupabaseCache } from './state';

/** Reads rows and copies them into the mirror. Throws when the account changes before the answer arrives. */
export async function fetchSupabaseWithCache({
  query,
  retryOptions,
}: BackendFetch & { readonly retryOptions?: RetryOptions }): Promise<FetchedRows> {
  const read = beginRead(query.table);
  try {
    const rows = await runQuery(query, retryOptions);
    read.take(rows);
    const isDeleted = ({ deleted_at }: BackendRow) => query.table === 'users' && Boolean(deleted_at);
    return {
      fetchedEntries: rows.filter((row) => !isDeleted(row)),
      deletedEntries: rows.filter(isDeleted),
    };
  } finally {
    read.end();
  }
}

/** Whether session and mirror belong to the same user. Also true when no user is signed in. */
async function isSameUser(): Promise<boolean> {
  const session = await (await backendClient())?.auth.getSession();
  return session?.data.session?.user.id === getSupabaseCache().user?.id;
}

/**
 * Whether the backend currently recognises the mirror's user. After a session has ended, queries return
 * fewer rows without an error.
 */
export const isMirrorUserSignedIn = async (): Promise<boolean> =>
  (await isSameUser()) && getSupabaseCache().user !== undefined;

/** Reads all rows that pass the filters, and deletes mirrored rows that no longer exist. */
export async function readAllRows(
  table: string,
  filters: readonly BackendFilter[],
  select?: readonly string[],
): Promise<void> {
  const read = beginRead(table);
  try {
    const isCertain = await isSameUser();
    const rows = await runQuery({ table, filters, select });
    const isWhole = isCertain && (await isSameUser());
    read.take(rows, isWhole ? filters : undefined);
  } finally {
    read.end();
  }
}
