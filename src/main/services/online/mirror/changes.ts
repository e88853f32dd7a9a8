import { isDeepStrictEqual } from 'node:util';
import type { CacheSnapshot } from '#shared/types/backend-rows';
import type { BackendFilter, BackendRow } from '#shared/types/contract/online/data';
import { ACCOUNT_COLUMNS, isMirrored, isPublic, KINDS, type MirroredTable, mirroredRow } from './kinds';

/** What the host knows of the backend. Never changed in place: whoever holds one may keep it. */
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

/** "UPSERT" is a row that was read, whether it is new or not; the others are changes made just now. */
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

/** An account that is being deleted stays in its table for a while. */
const isEnd = ({ eventType, new: row }: RowChange): boolean =>
  eventType === 'DELETE' || Boolean(row?.deleted_at);

/** The row that a change is about; of a deleted one perhaps only the key. */
export const deliveredRow = (change: RowChange): BackendRow | undefined =>
  change.eventType === 'DELETE' ? change.old : change.new;

/** The signed-in user after a change of a row that describes them. */
function changedUser(user: Mirror['user'], table: string, row: BackendRow | undefined) {
  const columns = ACCOUNT_COLUMNS[table];
  if (!user || !columns || row?.id !== user.id) return user;
  const carried = columns.filter((column) => row[column] !== undefined);
  return { ...user, ...Object.fromEntries(carried.map((column) => [column, row[column]])) };
}

/**
 * Applies changes of one table in their order. Answers the changes that concern this user, each with all that was known
 * of the row before; and the same mirror when there is nothing new in them.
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
      if (table === 'notifications' && !isEnd(change) && delivered.receiver_id !== user?.id) continue;
      const index = rows.findIndex((row) => KINDS[table].isSame(row, delivered));
      const known = rows[index];
      if (isEnd(change)) {
        const { remains } = KINDS[table];
        const rest = known && remains && { id: known.id, ...remains };
        if (known && !isDeepStrictEqual(rest, known)) {
          rows.splice(index, 1, ...(rest ? [rest] : []));
          isChanged = true;
        }
        applied.push({ eventType: 'DELETE', old: { ...known, ...delivered } });
        continue;
      }
      const row = mirroredRow(table, delivered, known);
      if (!isDeepStrictEqual(row, known)) {
        rows[known ? index : rows.length] = row;
        isChanged = true;
      }
      applied.push({ eventType: change.eventType, new: delivered, ...(known && { old: known }) });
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

/** Whether a row certainly passes all filters; of a comparison that only the backend can make, nobody here is certain. */
export const passes = (row: BackendRow, filters: readonly BackendFilter[]): boolean =>
  filters.every(({ column, operator, value }) => {
    if (row[column] === undefined) return false;
    if (operator === 'eq') return row[column] === value;
    return operator === 'in' && Array.isArray(value) && value.includes(row[column]);
  });

/** What a read was begun upon. */
export interface ReadStart {
  /** The rows of the table at that time. */
  readonly rows: readonly BackendRow[];
  /** What has happened since, in its order. It is newer than the answer. */
  readonly changes: readonly RowChange[];
}

/**
 * The answer of a read as changes. `whole`: the answer holds every row that passes these filters, so that a mirrored row
 * that is missing there has been deleted.
 */
export function changesOfRead(
  table: string,
  { rows, changes }: ReadStart,
  answer: readonly BackendRow[],
  whole?: readonly BackendFilter[],
): readonly RowChange[] {
  const upsert = (row: BackendRow): RowChange => ({ eventType: 'UPSERT', new: row });
  if (!isMirrored(table)) return answer.map(upsert);
  const { isSame } = KINDS[table];
  const newer = (row: BackendRow) => changes.filter((change) => isSame(row, deliveredRow(change) ?? {}));
  const gone = rows.filter(
    (row) => whole && passes(row, whole) && !answer.some((other) => isSame(row, other)) && !newer(row).length,
  );
  return [
    ...gone.map((row): RowChange => ({ eventType: 'DELETE', old: row })),
    ...answer.flatMap((row) => {
      const since = newer(row);
      const last = since.at(-1);
      if (last && isEnd(last)) return [];
      // A change may carry a few columns only.
      return upsert(Object.assign({}, row, ...since.map((change) => change.new)));
    }),
  ];
}
