import type { ContentLists } from '#shared/types/control/backups';

/** Stores the exact times of the files, which ZIP rounds to seconds. */
export const BACKUP_MANIFEST_PATH = '.vezorivarive/backup-manifest.json';

/** In whole milliseconds since the epoch. */
export interface FileTimes {
  readonly mtimeMs: number;
  readonly atimeMs?: number;
}

/** The name of the server folder itself in a manifest. */
export const TOP_FOLDER = '.';
/** The default permissions of a new folder. */
const USUAL_RIGHTS = 0o755;

export interface BackupManifest {
  readonly v: 1;
  readonly createdAt: string;
  /** By entry name. */
  readonly files: Readonly<Record<string, FileTimes>>;
  /** Files that could not be read and are missing from the archive. */
  readonly busy?: readonly string[];
  /** Unix permissions of the folders that do not have the usual ones. */
  readonly folders?: Readonly<Record<string, number>>;
  /**
   * The real names of files and folders that are renamed in the archive, by their paths there. Backups of earlier
   * versions omit such files.
   */
  readonly names?: Readonly<Record<string, string>>;
  /** The world that the server used. */
  readonly world?: string;
  readonly content?: ContentLists;
}

/** What a manifest says besides the times of files. */
type ManifestNotes = Required<Pick<BackupManifest, 'busy' | 'names' | 'world'>> &
  Pick<BackupManifest, 'content'> & { readonly folders: ReadonlyMap<string, number> };

/** Builds a manifest in pieces, since it is as long as a world has files. */
export class ManifestWriter {
  readonly #pieces: string[];

  constructor(createdAt: Date) {
    this.#pieces = [`{"v":1,"createdAt":${JSON.stringify(createdAt)},"files":{`];
  }

  add(name: string, times: FileTimes): void {
    const comma = this.#pieces.length > 1 ? ',' : '';
    this.#pieces.push(`${comma}${JSON.stringify(name)}:${JSON.stringify(times)}`);
  }

  *blocks({ busy, folders, ...notes }: ManifestNotes): Generator<Buffer> {
    const unusual = [...folders].filter(([, rights]) => rights !== USUAL_RIGHTS);
    const rest = {
      ...notes,
      ...(busy.length > 0 && { busy }),
      ...(unusual.length > 0 && { folders: Object.fromEntries(unusual) }),
    };
    this.#pieces.push(
      '}',
      ...Object.entries(rest).flatMap(([name, value]) =>
        value === undefined ? [] : `,"${name}":${JSON.stringify(value)}`,
      ),
      '}',
    );
    for (let at = 0; at < this.#pieces.length; at += 2000) {
      yield Buffer.from(this.#pieces.slice(at, at + 2000).join(''));
    }
  }
}

/** Returns undefined for an unknown format. */
export function parseManifest(text: string): BackupManifest | undefined {
  try {
    const read = JSON.parse(text);
    return read?.v === 1 && typeof read.files === 'object' && read.files !== null ? read : undefined;
  } catch {
    return undefined;
  }
}
