import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { parseInSteps, stringifyInSteps } from './large-json';
import type { KnownFile, KnownFiles, Versions } from './local-world';

/** A posted batch whose response is not known yet. */
export interface PendingPost {
  /** The time of the batch. */
  readonly ms: number;
  /** The whole request, to post it again as it was. */
  readonly body: Readonly<Record<string, unknown>>;
  /** The uploaded files as they were when they were read. */
  readonly sent: Readonly<Record<string, KnownFile>>;
  /** The file versions to record once the post has succeeded. */
  readonly files: Versions;
}

/** A requested restore of a cloud backup whose result is not known yet. */
export interface PendingRestore {
  /** The version that the restore replaces. */
  readonly from?: number;
  /** The whole request, to send it again as it was. */
  readonly body: Readonly<Record<string, unknown>>;
  /** When the request was first sent. Earlier versions did not record this. */
  readonly sentAt?: number;
}

/** What this computer records about its copy of a shared world. One atomic write keeps the fields consistent. */
export interface WorldNote {
  /** The cloud version that this copy is based on. Absent: the next start must download. */
  readonly version?: number;
  /** The files that this copy shares with that version. A file with another time has local changes. */
  readonly files?: Versions;
  /** Metadata and hashes that tell these files from others with the same time. */
  readonly known?: KnownFiles;
  /** The files of this copy when the user chose to replace the cloud's copy with it, however different they are. */
  readonly chosen?: KnownFiles;
  /** This copy is the first version of the shared world, and has not been uploaded yet. */
  readonly isFirst?: boolean;
  /**
   * A game has run on this copy since its last complete upload or download. Its files are then new, even if the clock was
   * set back or a plugin keeps old times.
   */
  readonly isPlayed?: boolean;
  /** The user restored a local backup: the next upload may replace a newer version with an older one. */
  readonly isRestored?: boolean;
  /** The folder copy from before a cloud restore, until the user has been told its path. */
  readonly safetyCopy?: string;
  /** The last safety copy that the user was told about. Another attempt to restore uses it again. */
  readonly keptSafetyCopy?: string;
  /** Files that the preparation created on this computer, and that other members do not need. */
  readonly made?: Versions;
  readonly post?: PendingPost;
  readonly restore?: PendingRestore;
  /** This copy contains no tunnel key of another member. */
  readonly hasOwnKeys?: boolean;
  /** When this computer last asked the cloud to delete the world, while the result is unknown. */
  readonly endAskedAt?: number;
  /** "claimed": this installation may have the host role. "ready": it has the role, and its copy is the newest. */
  readonly role?: 'claimed' | 'ready';
  /** The journal id of the last finished download, which must not be rolled back. */
  readonly merge?: string;
}

export type WorldNoteFile = Pick<JsonFile<WorldNote>, 'read' | 'update'>;

const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The notes of all shared servers of this computer, one private file for each. */
export class WorldNotes {
  readonly #files = new Map<string, JsonFile<WorldNote>>();

  constructor(private readonly userDataDir: string) {}

  /** `serverId`: the id of the local server record. */
  of(serverId: string): WorldNoteFile {
    const noteFile = this.#files.get(serverId);
    if (noteFile) return noteFile;
    const file = new JsonFile<WorldNote>(this.#pathOf(serverId), {
      parse: (read) => (isRecord(read) ? read : undefined),
      initial: () => ({}),
      mode: 0o600,
      format: { parse: parseInSteps, stringify: stringifyInSteps },
    });
    this.#files.set(serverId, file);
    return file;
  }

  /** For a server that was deleted or is no longer shared. */
  async forget(serverId: string): Promise<void> {
    this.#files.delete(serverId);
    await rm(this.#pathOf(serverId), { force: true });
  }

  #pathOf = (serverId: string): string =>
    join(this.userDataDir, 'shared-worlds', `${encodeURIComponent(serverId)}.json`);
}
