import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { parseInSteps, stringifyInSteps } from './large-json';
import type { KnownFile, KnownFiles, Versions } from './local-world';

/** A batch that was posted, until its answer is known. */
export interface NotedPost {
  /** The instant of the batch. */
  readonly ms: number;
  /** The whole request, to post it again as it was. */
  readonly body: Readonly<Record<string, unknown>>;
  /** What was sent, as it was when it was read. */
  readonly sent: Readonly<Record<string, KnownFile>>;
  /** What the note says of the files once the post has arrived. */
  readonly files: Versions;
}

/** A backup that was asked for, until it is known whether the world is that version now. */
export interface NotedRestore {
  /** The version that gives way. */
  readonly from?: number;
  /** The whole request, to send it again as it was. */
  readonly body: Readonly<Record<string, unknown>>;
}

/** What this computer knows of its copy of a shared world. Written as a whole, so that it never holds half of a transfer. */
export interface WorldNote {
  /** The version of the cloud from which this copy has grown. Absent: the next start must download. */
  readonly version?: number;
  /** The files that this copy has in common with that version. Whatever has another time now was never sent. */
  readonly files?: Versions;
  /** What else tells these files from others that have the same time. */
  readonly known?: KnownFiles;
  /** The user wants the copy here to replace the one in the cloud, however different it is. */
  readonly isChosen?: boolean;
  /** The world of the group begins with this copy, which has never arrived in the cloud yet. */
  readonly isFirst?: boolean;
  /** A backup of this computer was restored: the next upload may replace a newer version with an older one. */
  readonly isRestored?: boolean;
  /** The copy of the folder that a cloud restore has made, until the user was told where it lies. */
  readonly safetyCopy?: string;
  /** Files that were made on this computer when it joined, and that nobody needs to get. */
  readonly made?: Versions;
  readonly post?: NotedPost;
  readonly restore?: NotedRestore;
  /** No key of another member's tunnel is left in this copy. */
  readonly hasOwnKeys?: boolean;
  /** When the cloud was last asked to delete the world, as long as nobody knows whether it will. */
  readonly endAskedAt?: number;
  /** "claimed": this installation may have the role of the host. "ready": it has, and its copy is the newest. */
  readonly role?: 'claimed' | 'ready';
  /** The last download that was finished: whatever a journal in the folder says, it is not undone. */
  readonly merge?: string;
}

export type WorldNoteFile = Pick<JsonFile<WorldNote>, 'read' | 'update'>;

const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The notes of all shared servers of this computer, one private file for each. */
export class WorldNotes {
  readonly #files = new Map<string, JsonFile<WorldNote>>();

  constructor(private readonly userDataDir: string) {}

  /** The note of a server, by the id of its record. */
  of(serverId: string): WorldNoteFile {
    const known = this.#files.get(serverId);
    if (known) return known;
    const file = new JsonFile<WorldNote>(this.#pathOf(serverId), {
      parse: (read) => (isRecord(read) ? read : undefined),
      initial: () => ({}),
      mode: 0o600,
      format: { parse: parseInSteps, stringify: stringifyInSteps },
    });
    this.#files.set(serverId, file);
    return file;
  }

  /** The server is gone, or its world is shared no longer. */
  async forget(serverId: string): Promise<void> {
    this.#files.delete(serverId);
    await rm(this.#pathOf(serverId), { force: true });
  }

  #pathOf = (serverId: string): string =>
    join(this.userDataDir, 'shared-worlds', `${encodeURIComponent(serverId)}.json`);
}
