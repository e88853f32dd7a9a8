import type { Route } from './route';

interface ModpackRequest {
  readonly type: 'curseforge' | 'modrinth';
  /** The pack's archive on this computer. */
  readonly zipPath: string;
  /** Inside the server folder, which is the default. */
  readonly outputDir?: string;
  /** Paths of CurseForge files that the service cannot download itself, by file id. */
  readonly resolvedUrls?: Readonly<Record<string, string>>;
}

export interface ModpackRoutes {
  /** Installs a pack on an existing server. Only CurseForge packs return their name and version. */
  'POST /modpack': Route<
    {
      readonly success: true;
      readonly name?: string;
      readonly mcVersion?: string;
      readonly totalMods?: number;
    },
    ModpackRequest
  >;
}
