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
  withFirstValues,
} from './stored';

export interface PreferenceChange {
  readonly key: string;
  readonly before: PreferenceSnapshot;
  readonly now: PreferenceSnapshot;
}

type ValueOf<Key extends string> = Key extends keyof UserPreferences ? UserPreferences[Key] : unknown;

/** What holds until the store could be read: whether the user has agreed to anything is not known. */
const UNKNOWN: PreferenceSnapshot = { analyticsEnabled: false };

/** Owns the user's preferences: one file, one picture of it in memory, and everybody hears of each change. */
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

  /** Opens the store. When that fails, the next one who asks tries again. */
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

  /** What is known at this moment, for those who cannot wait. */
  getSnapshot(): PreferenceSnapshot {
    return this.#snapshot;
  }

  /** Stores a value and tells everybody. Fails when the value was not stored; then nothing has changed. */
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

  /** Hears of each stored value, also of one that is stored again. The returned function ends the subscription. */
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
      console.error('[UserPreferences] The preferences cannot be opened:', messageOf(error));
      throw error;
    });
    return this.#opened;
  }

  async #read(): Promise<void> {
    const read = await this.#file.read();
    const stored = withFirstValues(read, this.getRecommendedLocalPath());
    // They are stored with the next change at the latest: a full disk must not hide what the user has chosen.
    if (stored !== read) {
      await this.#file
        .write(stored)
        .catch((error) => console.warn('[UserPreferences] First values are not stored:', messageOf(error)));
    }
    this.#stored = stored;
    this.#snapshot = preferencesFrom(stored);
    this.broadcastAll();
  }
}
