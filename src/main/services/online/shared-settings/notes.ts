import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { application } from '../../../application';
import type { Said } from './rule';

/** What this computer and the backend have last agreed on, by the document that it stands in. */
type Note = Readonly<Record<string, readonly (readonly [string, string])[]>>;

const parse = (read: unknown): Note | undefined =>
  typeof read === 'object' && read !== null && Object.values(read).every(Array.isArray)
    ? (read as Note)
    : undefined;

/** Lasts from run to run: a change that was made while nobody could be told of it is still recognised as one. */
export class SettingsNote {
  readonly #file: JsonFile<Note>;

  constructor(serverId: string) {
    const path = join(application.userDataDir, 'shared-settings', `${encodeURIComponent(serverId)}.json`);
    this.#file = new JsonFile<Note>(path, { parse, initial: () => ({}), mode: 0o600 });
  }

  /** Undefined while the two have never been compared. */
  async read(document: string): Promise<Said | undefined> {
    const said = (await this.#file.read())[document];
    return said && new Map(said);
  }

  async write(document: string, said: Said): Promise<void> {
    const entries = [...said].sort(([one], [other]) => (one < other ? -1 : 1));
    const stored = (await this.#file.read())[document];
    if (JSON.stringify(entries) === JSON.stringify(stored)) return;
    await this.#file.update((note) => ({ ...note, [document]: entries }));
  }

  /** As if this computer had just joined: the two have agreed on nothing. */
  async startAnew(documents: readonly string[]): Promise<void> {
    const note = Object.fromEntries(documents.map((document) => [document, []]));
    if (JSON.stringify(await this.#file.read()) !== JSON.stringify(note)) await this.#file.write(note);
  }

  async forget(): Promise<void> {
    await rm(this.#file.path, { force: true });
  }
}
