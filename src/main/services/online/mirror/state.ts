import { Listeners } from '#node/listeners';
import type { CachedRows, CacheSnapshot, CacheUser } from '#shared/types/backend-rows';
import type { BackendFilter, BackendRow } from '#shared/types/contract/online/data';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToRenderer } from '../../app/broadcast';
import {
  applyChanges,
  changesOfRead,
  deliveredRow,
  EMPTY_MIRROR,
  type Mirror,
  type ReadStart,
  type RowChange,
  type RowEvent,
  type RowPayload,
} from './changes';
import { isMirrored } from './kinds';

let mirror: Mirror = EMPTY_MIRROR;

/** Increased whenever the rows of an account are removed, so that older reads can be ignored. */
let accountGeneration = 0;

/** Tables that are always read as a whole, never for a single screen. */
const LISTS: readonly string[] = ['friends', 'notifications'] satisfies (keyof CachedRows)[];

/** A read in progress. */
export interface Read extends ReadStart {
  readonly table: string;
  readonly generation: number;
  readonly changes: RowChange[];
}
const reads = new Set<Read>();

const listeners = new Map<string, Listeners<[changes: readonly RowChange[]]>>();

/**
 * Calls the listener with each group of changes and each read of a table, including rows that have not
 * changed. Also works for tables that are not mirrored, such as `properties`. The returned function removes
 * the listener.
 */
export function onRowChange(table: string, listener: (changes: readonly RowChange[]) => unknown): () => void {
  const ofTable = listeners.get(table) ?? new Listeners(`Rows of ${table}`);
  listeners.set(table, ofTable);
  return ofTable.add(listener);
}

// `clean-rows.ts` ensures that the columns match the types.
export const getSupabaseCache = (): CacheSnapshot => mirror as unknown as CacheSnapshot;

export const broadcastSnapshot = (): void =>
  sendToRenderer(IPC_CHANNELS.SUPABASE_CACHE_UPDATED, getSupabaseCache());

/** The only function that changes the mirror. An unchanged mirror is not sent to the window. */
function replace(next: Mirror): void {
  if (next === mirror) return;
  mirror = next;
  broadcastSnapshot();
}

function applyAndNotify(table: string, changes: readonly RowChange[], isComplete = false): void {
  const { mirror: next, applied } = applyChanges(mirror, table, changes);
  const { complete = [] } = next;
  replace(isComplete && !complete.includes(table) ? { ...next, complete: [...complete, table] } : next);
  if (applied.length) listeners.get(table)?.tell(applied);
}

/**
 * Applies a change that was made just now, by this host or another user. Changes of private tables are
 * ignored while no user is signed in.
 */
export function updateTableCache(table: string, eventType: RowEvent, payload: RowPayload): void {
  const change = { ...payload, eventType };
  if (!deliveredRow(change)) {
    console.warn(`[supabaseCache] ${eventType} event missing its row for table ${table}`);
    return;
  }
  for (const read of reads) if (read.table === table) read.changes.push(change);
  applyAndNotify(table, [change]);
}

/** Adds rows that were read by other means than `fetchSupabaseWithCache`, which does this itself. */
export function mergeFetchedDataIntoCache(
  table: string,
  fetched: readonly BackendRow[],
  deleted: readonly BackendRow[] = [],
): void {
  applyAndNotify(table, [
    ...deleted.map((row): RowChange => ({ eventType: 'DELETE', old: row })),
    ...fetched.map((row): RowChange => ({ eventType: 'UPSERT', new: row })),
  ]);
}

/** Records changes of a table while it is read. `take` applies the answer, and throws when the account has changed. */
export function beginRead(table: string) {
  const rows = isMirrored(table) ? mirror[table] : [];
  const read: Read = { table, generation: accountGeneration, rows, changes: [] };
  reads.add(read);
  return {
    take(answer: readonly BackendRow[], whole?: readonly BackendFilter[]): void {
      if (read.generation !== accountGeneration) throw new Error('The account was changed meanwhile');
      applyAndNotify(
        table,
        changesOfRead(table, read, answer, whole),
        whole !== undefined && LISTS.includes(table),
      );
    },
    end: () => reads.delete(read),
  };
}

/** Updates the signed-in user. Does nothing for another user, or when no user is signed in. */
export function setUserInCache(change: Partial<CacheUser>): void {
  const { user } = mirror;
  if (!user || (change.id !== undefined && change.id !== user.id)) return;
  replace({ ...mirror, user: { ...user, ...change } });
}

/** Tells the window who is signed in, before the user's rows are loaded. */
export const announceAccount = (account: CacheSnapshot['account']): void => replace({ ...mirror, account });

export function setBackendReachable(isInReach: boolean): void {
  const { isOutOfReach: _before, ...rest } = mirror;
  replace(isInReach ? rest : { ...rest, isOutOfReach: true });
}

/** Sets the signed-in user. */
export const setUser = (user: CacheUser): void => replace({ ...mirror, user });

/** Returns a function that tells whether the account is still the current one. */
export function createAccountCheck(): () => boolean {
  const now = accountGeneration;
  return () => now === accountGeneration;
}

export function clearMirror(): void {
  accountGeneration++;
  const { isOutOfReach } = mirror;
  replace(isOutOfReach ? { ...EMPTY_MIRROR, isOutOfReach } : EMPTY_MIRROR);
}
