import type { PackRecord, PackRecordName } from './pack-record';

/** One file that a pack names and does not hold. */
export interface PackFile {
  /** In the instance. */
  readonly path: string;
  readonly size?: number;
  /** Answers false when the player was to fetch it and did not. */
  readonly fetch: (target: string, signal: AbortSignal) => Promise<boolean>;
}

/** Where a file of an archive goes in the instance; undefined for one that stays away. */
export type Placing = (path: string) => string | undefined;

export const contentOf =
  (folder: string): Placing =>
  (path) =>
    path.startsWith(`${folder}/`) ? path.slice(folder.length + 1) : undefined;

/** What the two catalogues do differently. */
export interface ClientPack {
  /** Of this version of the pack. */
  readonly id: string;
  readonly recordName: PackRecordName;
  /** Where the archive is kept; undefined for a pack that only the instance itself tells of. */
  readonly archive?: string;
  readonly fetchArchive: (target: string, signal: AbortSignal) => Promise<void>;
  /** Stands for the list of an archive that has none. */
  readonly record?: PackRecord;
  readonly filesOf: (record: PackRecord, signal: AbortSignal) => Promise<readonly PackFile[]>;
  /** What of the archive itself goes into the instance, the most important first. */
  readonly overridesOf: (record: PackRecord) => readonly Placing[];
}
