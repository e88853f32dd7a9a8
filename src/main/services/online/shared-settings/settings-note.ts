import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { application } from '../../../application';
import type { SettingValues } from './compare-settings';

/** The last values that this computer and the backend had in common, by settings file, "record" or "metadata". */
type Note = Readonly<Record<string, readonly (readonly [string, string])[]>>;

const parse = (read: unknown): Note | undefined =>
  typeof read === 'object' && read !== null && Object.values(read).every(Array.isArray)
    ? (read as Note)
    : undefined;

/** One object for each file, so that its changes run one after another. */
const files = new Map<string, JsonFile<Note>>();

/** Stored on disk, so that changes made while the application was offline or closed are recognised later. */
export class SettingsNote {
  readonly #file: JsonFile<Note>;

  constructor(serverId: string) {
    const path = join(application.userDataDir, 'shared-settings', `${encodeURIComponent(serverId)}.json`);
    this.#file = files.get(path) ?? new JsonFile<Note>(path, { parse, initial: () => ({}), mode: 0o600 });
    files.set(path, this.#file);
  }

  /** Undefined before the first comparison. */
  async read(document: string): Promise<SettingValues | undefined> {
    const values = (await this.#file.read())[document];
    return values && new Map(values);
  }

  async write(document: string, values: SettingValues): Promise<void> {
    const entries = [...values].sort(([one], [other]) => (one < other ? -1 : 1));
    const stored = (await this.#file.read())[document];
    if (JSON.stringify(entries) === JSON.stringify(stored)) return;
    await this.#file.update((note) => ({ ...note, [document]: entries }));
  }

  /**
   * Stores that nothing is in common, so that all values of the backend are applied. Without a note, the owner's values
   * would count as newer.
   */
  async reset(documents: readonly string[]): Promise<void> {
    const stored = await this.#file.read();
    if (documents.every((document) => stored[document]?.length === 0)) return;
    const empty = Object.fromEntries(documents.map((document) => [document, []]));
    await this.#file.update((note) => ({ ...note, ...empty }));
  }

  async forget(): Promise<void> {
    files.delete(this.#file.path);
    await rm(this.#file.path, { force: true });
  }
}
