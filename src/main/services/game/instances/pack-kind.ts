import type { PackRecord, PackRecordName } from './pack-record';

/** One file that a pack names and does not hold. */
export interface PackFile {
  /** In the instance. */
  readonly path: string;
  readonly size?: number;
  /** Answers false when the player was to fetch it and did not. */
  readonly fetch: (target: string, signal: AbortSignal) => Promise<boolean>;
}

/** What the two catalogues do differently. */
export interface ClientPack {
  /** Of this version of the pack. */
  readonly id: string;
  readonly recordName: PackRecordName;
  /** Where the archive is kept; undefined for a pack that only the instance itself tells of. */
  readonly archive?: string;
  readonly fetchArchive: (target: string, signal: AbortSignal) => Promise<void>;
  readonly filesOf: (record: PackRecord, signal: AbortSignal) => Promise<readonly PackFile[]>;
  /** The archive's folders whose content goes into the instance, the most important first. */
  readonly overridesOf: (record: PackRecord) => readonly string[];
}
