import type { Route } from './route';

interface ModpackRequest {
  readonly type: 'curseforge' | 'modrinth';
  /** The pack's archive on this computer. */
  readonly zipPath: string;
  /** Inside the server folder, which it is when nothing is said. */
  readonly outputDir?: string;
  /** Where the files of CurseForge lie that the service cannot fetch itself, by their numbers. */
  readonly resolvedUrls?: Readonly<Record<string, string>>;
}

export interface ModpackRoutes {
  /** Installs a pack into a server that is there already. Only packs of CurseForge answer what they are. */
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
