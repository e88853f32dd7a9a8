import { homedir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import { Listeners } from '#node/listeners';
import { SerialQueue } from '#node/serial-queue';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { PreferenceSnapshot, UserPreferences } from '#shared/types/preferences';
import { APP_BRANDING } from '../../../application';
import { evaluateForbiddenServerDirectory } from '../../servers/folders';
import { sendToRenderer } from '../broadcast';
import {
  isStoredPreferences,
  preferencesFrom,
  recommendedServerFolder,
  type StoredPreferences,
  withInitialValues,
} from './stored';

export interface PreferenceChange {
  readonly key: string;
  readonly before: PreferenceSnapshot;
  readonly now: PreferenceSnapshot;
}

type ValueOf<Key extends string> = Key extends keyof UserPreferences ? UserPreferences[Key] : unknown;

/** Used until the preferences were read: until then, the user's consent is unknown. */
const UNKNOWN: PreferenceSnapshot = { analyticsEnabled: false };

/** Owns the user's preferences: stores them in one file, keeps a copy in memory and reports each change. */
export class UserPreferencesService {
  readonly #file: JsonFile<StoredPreferences>;
  readonly #writes = new SerialQueue();
  readonly #listeners = new Listeners<[change: PreferenceChange]>('UserPreferences');
  #stored: StoredPreferences = {};
  #snapshot: PreferenceSnapshot = UNKNOWN;
  #opened: Promise<void> | undefined;

  constructor(private readonly userDataDir: string) {
    this.#file = new JsonFile(join(userDataDir, 'user-preferences.json'), {
      parse: (read) => (isStoredPreferences(read) ? read : undefined),
      initial: () => ({}),
      space: 2,
    });
  }

  /** Reads the stored preferences. After a failure, the next call tries again. */
  async initialize(): Promise<void> {
    await this.#open().catch(() => {});
  }

  async getAll(): Promise<PreferenceSnapshot> {
    await this.initialize();
    return this.#snapshot;
  }

  async get<Key extends keyof UserPreferences>(key: Key): Promise<PreferenceSnapshot[Key]> {
    return (await this.getAll())[key];
  }

  /** The values in memory, for callers that cannot wait. */
  getSnapshot(): PreferenceSnapshot {
    return this.#snapshot;
  }

  /** Stores a value and reports the change. Throws, and changes nothing, when the value was not stored. */
  async set<Key extends string>(key: Key, value: ValueOf<Key>): Promise<void> {
    await this.#open();
    await this.#writes.run(async () => {
      const stored = { ...this.#stored, [key]: value };
      await this.#file.write(stored);
      this.#stored = stored;
      const before = this.#snapshot;
      this.#snapshot = { ...before, [key]: value, ...preferencesFrom(stored) };
      this.broadcastAll();
      this.#listeners.tell({ key, before, now: this.#snapshot });
    });
  }

  /** Calls the listener after each stored value, even an unchanged one. The returned function removes the listener. */
  onChange(listener: (change: PreferenceChange) => void): () => void {
    return this.#listeners.add(listener);
  }

  broadcastAll(): void {
    sendToRenderer(IPC_CHANNELS.PREFERENCES_UPDATED, this.#snapshot);
  }

  getRecommendedLocalPath(): string {
    try {
      return recommendedServerFolder(APP_BRANDING.NAME, {
        platform: process.platform,
        env: process.env,
        home: homedir(),
        userDataDir: this.userDataDir,
        isForbidden: (folder) => evaluateForbiddenServerDirectory(folder).forbidden,
      });
    } catch {
      return join(this.userDataDir, APP_BRANDING.NAME);
    }
  }

  #open(): Promise<void> {
    this.#opened ??= this.#read().catch((error: unknown) => {
      this.#opened = undefined;
      console.error('[UserPreferences] Could not read the preferences:', messageOf(error));
      throw error;
    });
    return this.#opened;
  }

  async #read(): Promise<void> {
    const read = await this.#file.read();
    const stored = withInitialValues(read, this.getRecommendedLocalPath());
    // A full disk must not hide the user's settings; the first values are stored with the next change.
    if (stored !== read) {
      await this.#file
        .write(stored)
        .catch((error) =>
          console.warn('[UserPreferences] Could not store the first values:', messageOf(error)),
        );
    }
    this.#stored = stored;
    this.#snapshot = preferencesFrom(stored);
    this.broadcastAll();
  }
}
