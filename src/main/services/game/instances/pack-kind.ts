import type { Digests } from '#node/download';
import type { PackRecord, PackRecordName } from './pack-record';

/** A file that a pack lists but does not contain. */
export interface ListedPackFile {
  /** The path in the instance. */
  readonly path: string;
  readonly size?: number;
  readonly digests?: Digests;
  /** Resolves with false when the player had to download the file and did not. */
  readonly fetch: (target: string, signal: AbortSignal) => Promise<boolean>;
}

/** Maps a path in an archive to a path in the instance; undefined for files that are not unpacked. */
export type PathMapping = (path: string) => string | undefined;

export const contentOfFolder =
  (folder: string): PathMapping =>
  (path) =>
    path.startsWith(`${folder}/`) ? path.slice(folder.length + 1) : undefined;

/** What differs between packs of Modrinth and CurseForge. */
export interface ClientPack {
  /** The id of this version of the pack. */
  readonly id: string;
  readonly recordName: PackRecordName;
  /** The path of the archive; undefined for a pack that exists only unpacked in the instance. */
  readonly archive?: string;
  readonly fetchArchive: (target: string, signal: AbortSignal) => Promise<void>;
  /** Used instead of a list when the archive has none. */
  readonly record?: PackRecord;
  readonly filesOf: (record: PackRecord, signal: AbortSignal) => Promise<readonly ListedPackFile[]>;
  /** Which of the archive's own files go into the instance, the most important first. */
  readonly overridesOf: (record: PackRecord) => readonly PathMapping[];
}
