import { isSameData } from '../../../../lib/same-data';
import { RECORD_FIELDS, type RecordSettings } from './record-fields';

/*
 * The state of unsaved changes and of a running save. A save has several writes in turn, while the user can
 * go on editing. Each successful write removes only the changes that it stored.
 */

export interface Settings {
  /** Values of `server.properties`, as text. */
  readonly properties: Readonly<Record<string, string>>;
  readonly record: RecordSettings;
}

export interface Changes {
  readonly properties: Readonly<Record<string, string>>;
  readonly record: Partial<RecordSettings>;
}

/** The writes of a save, in their order. */
const WRITES = ['properties', 'record', 'memory', 'version'] as const;

export interface Write {
  readonly name: (typeof WRITES)[number];
  readonly changes: Changes;
}

export interface SaveState {
  /** The stored values as last sent by the host. */
  readonly stored: Settings;
  readonly changes: Changes;
  /** The remaining writes of a running save, with the values from its start. The first one is running. */
  readonly writes: readonly Write[];
}

type SaveEvent =
  | { readonly type: 'received'; readonly stored: Settings }
  | { readonly type: 'changed'; readonly changes: Partial<Changes> }
  | { readonly type: 'reset' }
  | { readonly type: 'began' }
  | { readonly type: 'written' }
  | { readonly type: 'failed' };

const NOTHING: Changes = { properties: {}, record: {} };

export const initialState = (stored: Settings): SaveState => ({ stored, changes: NOTHING, writes: [] });

export const isChanged = ({ properties, record }: Changes): boolean =>
  Object.keys(properties).length + Object.keys(record).length > 0;

type Values = Readonly<Record<string, unknown>>;

/** The entries that differ from those in `others`, or are missing there. */
const differing = <Entries extends object>(entries: Entries, others: object): Entries =>
  Object.fromEntries(
    Object.entries(entries).filter(
      ([key, value]) => !Object.hasOwn(others, key) || !isSameData(value, (others as Values)[key]),
    ),
  ) as Entries;

const without = ({ properties, record }: Changes, others: Changes): Changes => ({
  properties: differing(properties, others.properties),
  record: differing(record, others.record),
});

const writesOf = ({ properties, record }: Changes): readonly Write[] =>
  WRITES.map((name): Write => {
    const own = Object.entries(record).filter(
      ([field]) => RECORD_FIELDS[field as keyof RecordSettings].write === name,
    );
    const changes = { properties: name === 'properties' ? properties : {}, record: Object.fromEntries(own) };
    return { name, changes };
  }).filter(({ changes }) => isChanged(changes));

function take(state: SaveState, event: SaveEvent): SaveState {
  const { changes, writes } = state;
  switch (event.type) {
    case 'received':
      return { ...state, stored: event.stored };
    case 'changed': {
      const { properties, record } = event.changes;
      return {
        ...state,
        changes: {
          properties: { ...changes.properties, ...properties },
          record: { ...changes.record, ...record },
        },
      };
    }
    case 'reset':
      return { ...state, changes: NOTHING };
    case 'began':
      return { ...state, writes: writesOf(changes) };
    case 'written': {
      const [done, ...left] = writes;
      // Values that the user changed again during the write stay unsaved.
      return { ...state, changes: done ? without(changes, done.changes) : changes, writes: left };
    }
    case 'failed':
      return { ...state, writes: [] };
  }
}

/** Restoring the stored value removes the change, unless a pending write is about to store another value. */
export function next(state: SaveState, event: SaveEvent): SaveState {
  const after = take(state, event);
  return after.writes.length > 0 ? after : { ...after, changes: without(after.changes, after.stored) };
}
