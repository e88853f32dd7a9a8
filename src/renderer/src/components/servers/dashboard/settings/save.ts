import { isSameData } from '../../../../lib/same-data';
import { RECORD_FIELDS, type RecordSettings } from './record-fields';

/*
 * What the user has changed and not saved yet, and the way of a save through it. A save writes several things, one
 * after the other, while the user goes on changing; each write that succeeds takes away what it wrote, and nothing else.
 */

export interface Settings {
  /** What `server.properties` says, as text. */
  readonly properties: Readonly<Record<string, string>>;
  readonly record: RecordSettings;
}

export interface Changes {
  readonly properties: Readonly<Record<string, string>>;
  readonly record: Partial<RecordSettings>;
}

/** In their order. */
const WRITES = ['properties', 'record', 'memory', 'version'] as const;

export interface Write {
  readonly name: (typeof WRITES)[number];
  readonly changes: Changes;
}

export interface SaveState {
  /** What the host says. */
  readonly stored: Settings;
  readonly changes: Changes;
  /** While a save runs: what it still has to write, as it was when the save began. The first one is under way. */
  readonly writes: readonly Write[];
}

type SaveEvent =
  | { readonly type: 'heard'; readonly stored: Settings }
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

/** The entries that are not the same in the other ones. What is missing there, too, differs. */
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
    case 'heard':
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
      // What was changed once more meanwhile is not what was written.
      return { ...state, changes: done ? without(changes, done.changes) : changes, writes: left };
    }
    case 'failed':
      return { ...state, writes: [] };
  }
}

/** Whoever changes something back has changed nothing, unless a write is about to store the other value. */
export function next(state: SaveState, event: SaveEvent): SaveState {
  const after = take(state, event);
  return after.writes.length > 0 ? after : { ...after, changes: without(after.changes, after.stored) };
}
