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

/** Raised whenever the rows of one account make way: what was begun before is of no use afterwards. */
let generation = 0;

/** These are only read as a whole for the user who is signed in, never for one screen. */
const LISTS: readonly string[] = ['friends', 'notifications'] satisfies (keyof CachedRows)[];

/** A read that is under way. */
export interface Read extends ReadStart {
  readonly table: string;
  readonly generation: number;
  readonly changes: RowChange[];
}
const reads = new Set<Read>();

const listeners = new Map<string, Listeners<[changes: readonly RowChange[]]>>();

/**
 * Hears of each change and each read of a table, with all rows that came at one time, also when the mirror knew them
 * already. `properties` and other tables that are not mirrored are told in the same way. Answers a function that ends it.
 */
export function onRowChange(table: string, listener: (changes: readonly RowChange[]) => unknown): () => void {
  const ofTable = listeners.get(table) ?? new Listeners(`Rows of ${table}`);
  listeners.set(table, ofTable);
  return ofTable.add(listener);
}

// The columns of the tables are those of their types.
export const getSupabaseCache = (): CacheSnapshot => mirror as unknown as CacheSnapshot;

export const broadcastSnapshot = (): void =>
  sendToRenderer(IPC_CHANNELS.SUPABASE_CACHE_UPDATED, getSupabaseCache());

/** The only place where the mirror changes. What changes nothing is not sent. */
function replace(next: Mirror): void {
  if (next === mirror) return;
  mirror = next;
  broadcastSnapshot();
}

function take(table: string, changes: readonly RowChange[], isComplete = false): void {
  const { mirror: next, applied } = applyChanges(mirror, table, changes);
  const { complete = [] } = next;
  replace(isComplete && !complete.includes(table) ? { ...next, complete: [...complete, table] } : next);
  if (applied.length) listeners.get(table)?.tell(applied);
}

/** Applies a change that was made just now, by somebody else or by this host. Private rows need somebody signed in. */
export function updateTableCache(table: string, eventType: RowEvent, payload: RowPayload): void {
  const change = { ...payload, eventType };
  if (!deliveredRow(change)) {
    console.warn(`[supabaseCache] ${eventType} event missing its row for table ${table}`);
    return;
  }
  for (const read of reads) if (read.table === table) read.changes.push(change);
  take(table, [change]);
}

/** Takes in rows that were read elsewhere. `fetchSupabaseWithCache` reads and does this by itself. */
export function mergeFetchedDataIntoCache(
  table: string,
  fetched: readonly BackendRow[],
  deleted: readonly BackendRow[] = [],
): void {
  take(table, [
    ...deleted.map((row): RowChange => ({ eventType: 'DELETE', old: row })),
    ...fetched.map((row): RowChange => ({ eventType: 'UPSERT', new: row })),
  ]);
}

/** Follows what changes in a table while it is read. `end` takes the answer in, or fails when the account has changed. */
export function beginRead(table: string) {
  const rows = isMirrored(table) ? mirror[table] : [];
  const read: Read = { table, generation, rows, changes: [] };
  reads.add(read);
  return {
    take(answer: readonly BackendRow[], whole?: readonly BackendFilter[]): void {
      if (read.generation !== generation) throw new Error('The account was changed meanwhile');
      take(table, changesOfRead(table, read, answer, whole), whole !== undefined && LISTS.includes(table));
    },
    end: () => reads.delete(read),
  };
}

/** Changes what is known of the signed-in user. While nobody is signed in, or somebody else, nothing happens. */
export function setUserInCache(change: Partial<CacheUser>): void {
  const { user } = mirror;
  if (!user || (change.id !== undefined && change.id !== user.id)) return;
  replace({ ...mirror, user: { ...user, ...change } });
}

/** Tells the window who is signed in, before anything of them is read. */
export const announceAccount = (account: CacheSnapshot['account']): void => replace({ ...mirror, account });

export function setReach(isInReach: boolean): void {
  const { isOutOfReach: _before, ...known } = mirror;
  replace(isInReach ? known : { ...known, isOutOfReach: true });
}

/** Puts the user in who has signed in. */
export const enterUser = (user: CacheUser): void => replace({ ...mirror, user });

/** Answers whether the account is still the one of this moment. */
export function sameAccount(): () => boolean {
  const now = generation;
  return () => now === generation;
}

export function emptyMirror(): void {
  generation++;
  const { isOutOfReach } = mirror;
  replace(isOutOfReach ? { ...EMPTY_MIRROR, isOutOfReach } : EMPTY_MIRROR);
}
