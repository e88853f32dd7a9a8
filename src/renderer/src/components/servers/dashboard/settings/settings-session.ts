import { createStore, type StoreApi } from 'zustand/vanilla';
import {
  type Changes,
  initialState,
  isChanged,
  next,
  type SaveState,
  type Settings,
  type Write,
} from './save';

interface Work {
  /** Rejects when the write fails. */
  readonly write: (write: Write) => Promise<void>;
  readonly onSaved: () => void;
  readonly onFailed: (write: Write, problem: unknown) => void;
}

export interface SettingsSession {
  readonly store: StoreApi<SaveState>;
  readonly updateStored: (stored: Settings) => void;
  readonly change: (changes: Partial<Changes>) => void;
  readonly reset: () => void;
  /** Resolves with whether all changes from its start are saved. Only one save runs at a time. */
  readonly save: () => Promise<boolean>;
}

/** The unsaved settings of one server, from the first change until they are saved or discarded. */
export function createSettingsSession(stored: Settings, { write, onSaved, onFailed }: Work): SettingsSession {
  const store = createStore<SaveState>(() => initialState(stored));
  const take = (event: Parameters<typeof next>[1]) => store.setState((state) => next(state, event));
  let running: Promise<boolean> | undefined;

  async function saveAll(): Promise<boolean> {
    if (!isChanged(store.getState().changes)) return true;
    take({ type: 'began' });
    for (let [current] = store.getState().writes; current; [current] = store.getState().writes) {
      try {
        await write(current);
      } catch (problem) {
        take({ type: 'failed' });
        onFailed(current, problem);
        return false;
      }
      take({ type: 'written' });
    }
    onSaved();
    return true;
  }

  return {
    store,
    updateStored: (settings) => take({ type: 'received', stored: settings }),
    change: (changes) => take({ type: 'changed', changes }),
    reset: () => take({ type: 'reset' }),
    save: () => {
      running ??= saveAll().finally(() => {
        running = undefined;
      });
      return running;
    },
  };
}
