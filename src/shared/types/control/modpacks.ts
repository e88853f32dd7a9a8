import type { LoaderType } from '../server-record';
import type { Route } from './route';

interface ModpackRequest {
  readonly type: 'curseforge' | 'modrinth';
  /** The pack's archive on this computer. */
  readonly zipPath: string;
  /** The server folder, which is the default. */
  readonly outputDir?: string;
  /** Paths of CurseForge files that the service cannot download itself, by file id. */
  readonly resolvedUrls?: Readonly<Record<string, string>>;
}

/** What the server runs from now on. Absent where the pack does not say. */
export interface UpdatedPack {
  /** Only CurseForge packs have one. */
  readonly name?: string;
  readonly mcVersion?: string;
  readonly loader?: LoaderType;
  readonly loaderVersion?: string;
  readonly totalMods: number;
}

export interface ModpackRoutes {
  /** Installs a pack on an existing server, in place of the present one. */
  'POST /modpack': Route<UpdatedPack & { readonly success: true }, ModpackRequest>;
}
