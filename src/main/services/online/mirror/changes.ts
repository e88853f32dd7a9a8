import { isDeepStrictEqual } from 'node:util';
import type { CacheSnapshot } from '#shared/types/backend-rows';
import type { BackendFilter, BackendRow } from '#shared/types/contract/online/data';
import {
  ACCOUNT_COLUMNS,
  isMirrored,
  isPublic,
  KINDS,
  type MirroredTable,
  mirroredRow,
  sameId,
} from './kinds';

/** The host's copy of the backend's rows. Immutable, so callers may keep a reference. */
export type Mirror = Readonly<Record<MirroredTable, readonly BackendRow[]>> &
  Pick<CacheSnapshot, 'account' | 'user' | 'complete' | 'isOutOfReach'>;

export const EMPTY_MIRROR: Mirror = {
  multihost_servers: [],
  multihost_server_users: [],
  friends: [],
  notifications: [],
  users: [],
  backups: [],
  servers: [],
};

/** "UPSERT" is a row that was read, new or not. The others are live changes. */
export type RowEvent = 'INSERT' | 'UPDATE' | 'UPSERT' | 'DELETE';

export interface RowPayload {
  readonly new?: BackendRow;
  readonly old?: BackendRow;
}

export interface RowChange extends RowPayload {
  readonly eventType: RowEvent;
}

const isFilled = (row: BackendRow | undefined): row is BackendRow =>
  row !== undefined && Object.keys(row).length > 0;

/** A deleted account's row stays for a while, marked with `deleted_at`. */
const isDeletion = ({ eventType, new: row }: RowChange): boolean =>
  eventType === 'DELETE' || Boolean(row?.deleted_at);

/** The row that a change is about. For a deletion it may contain only the key. */
export const deliveredRow = (change: RowChange): BackendRow | undefined =>
  change.eventType === 'DELETE' ? change.old : change.new;

/** Applies a changed row to the signed-in user, if the row describes that user. */
function changedUser(user: Mirror['user'], table: string, row: BackendRow | undefined) {
  const columns = ACCOUNT_COLUMNS[table];
  if (!user || !columns || row?.id !== user.id) return user;
  const carried = columns.filter((column) => row[column] !== undefined);
  return { ...user, ...Object.fromEntries(carried.map((column) => [column, row[column]])) };
}

/**
 * Applies changes of one table in their order. Returns the changes that concern this user, each with the
 * previous row, and the same mirror object if nothing is new.
 */
export function applyChanges(
  mirror: Mirror,
  table: string,
  changes: readonly RowChange[],
): { readonly mirror: Mirror; readonly applied: readonly RowChange[] } {
  if (!mirror.user && !isPublic(table)) return { mirror, applied: [] };
  const rows = isMirrored(table) ? [...mirror[table]] : [];
  const applied: RowChange[] = [];
  let { user } = mirror;
  let isChanged = false;

  for (const change of changes) {
    const delivered = deliveredRow(change);
    if (!isFilled(delivered)) continue;
    if (!isMirrored(table)) {
      applied.push(change);
    } else {
      // The backend also returns the requests that the user has sent.
      if (table === 'notifications' && !isDeletion(change) && delivered.receiver_id !== user?.id) continue;
      const index = rows.findIndex((row) => KINDS[table].isSame(row, delivered));
      const presentRow = rows[index];
      if (isDeletion(change)) {
        const { remains } = KINDS[table];
        const rest = presentRow && remains && { id: presentRow.id, ...remains };
        if (presentRow && !isDeepStrictEqual(rest, presentRow)) {
          rows.splice(index, 1, ...(rest ? [rest] : []));
          isChanged = true;
        }
        applied.push({ eventType: 'DELETE', old: { ...presentRow, ...delivered } });
        continue;
      }
      const row = mirroredRow(table, delivered, presentRow);
      if (!isDeepStrictEqual(row, presentRow)) {
        rows[presentRow ? index : rows.length] = row;
        isChanged = true;
      }
      applied.push({ eventType: change.eventType, new: delivered, ...(presentRow && { old: presentRow }) });
    }
    user = changedUser(user, table, change.new);
  }

  const isSameUser = isDeepStrictEqual(user, mirror.user);
  if (!isChanged && isSameUser) return { mirror, applied };
  return {
    mirror: { ...mirror, ...(isChanged && { [table]: rows }), ...(!isSameUser && { user }) },
    applied,
  };
}

/** Whether a row certainly passes all filters. False for operators that only the backend can evaluate. */
const passesFilters = (row: BackendRow, filters: readonly BackendFilter[]): boolean =>
  filters.every(({ column, operator, value }) => {
    if (row[column] === undefined) return false;
    if (operator === 'eq') return row[column] === value;
    return operator === 'in' && Array.isArray(value) && value.includes(row[column]);
  });

/** The state of a table when a read began. */
export interface ReadStart {
  /** The table's rows at that time. */
  readonly rows: readonly BackendRow[];
  /** Changes since then, in their order. They are newer than the answer. */
  readonly changes: readonly RowChange[];
}

/**
 * Converts the answer of a read to changes. With `whole`, the answer contains every row that passes these
 * filters, so a mirrored row that is missing in it was deleted.
 */
export function changesOfRead(
  table: string,
  { rows, changes }: ReadStart,
  answer: readonly BackendRow[],
  whole?: readonly BackendFilter[],
): readonly RowChange[] {
  const upsert = (row: BackendRow): RowChange => ({ eventType: 'UPSERT', new: row });
  const isSame = isMirrored(table) ? KINDS[table].isSame : sameId;
  const newer = (row: BackendRow) => changes.filter((change) => isSame(row, deliveredRow(change) ?? {}));
  const gone = rows.filter(
    (row) =>
      whole && passesFilters(row, whole) && !answer.some((other) => isSame(row, other)) && !newer(row).length,
  );
  return [
    ...gone.map((row): RowChange => ({ eventType: 'DELETE', old: row })),
    ...answer.flatMap((row) => {
      const since = newer(row);
      const last = since.at(-1);
      if (last && isDeletion(last)) return [];
      // A change may contain only some columns.
      return upsert(Object.assign({}, row, ...since.map((change) => change.new)));
    }),
  ];
}
