import type { ListedContent } from '#shared/types/control/backups';

/** Where an archive keeps the exact times of its files, which ZIP itself knows only by the second. */
export const BACKUP_MANIFEST_PATH = '.vezorivarive/backup-manifest.json';

/** In whole milliseconds since the epoch. */
export interface FileTimes {
  readonly mtimeMs: number;
  readonly atimeMs?: number;
}

/** What a manifest calls the server folder itself. */
export const TOP_FOLDER = '.';
/** What a folder gets when nobody asks for anything else. */
const USUAL_RIGHTS = 0o755;

export interface BackupManifest {
  readonly v: 1;
  readonly createdAt: string;
  /** By the name of the archive's entry. */
  readonly files: Readonly<Record<string, FileTimes>>;
  /** Files that could not be read, if there were any. They are not in the archive. */
  readonly busy?: readonly string[];
  /** The rights of folders, as Unix counts them, where they are not the usual ones. */
  readonly folders?: Readonly<Record<string, number>>;
  /**
   * The real names of files and folders that have another one in the archive, by their paths there. Backups of earlier
   * versions lack such files and say nothing here.
   */
  readonly names?: Readonly<Record<string, string>>;
  /** The world that the server played. */
  readonly world?: string;
  readonly content?: ListedContent;
}

/** What a manifest says beside its files. */
type ManifestNotes = Required<Pick<BackupManifest, 'busy' | 'names' | 'world'>> &
  Pick<BackupManifest, 'content'> & { readonly folders: ReadonlyMap<string, number> };

/** Gathers a manifest, which can be as long as a world has files, and hands it out in pieces. */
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

/** Undefined for what is no manifest that we know. */
export function parseManifest(text: string): BackupManifest | undefined {
  try {
    const read = JSON.parse(text);
    return read?.v === 1 && typeof read.files === 'object' && read.files !== null ? read : undefined;
  } catch {
    return undefined;
  }
}
