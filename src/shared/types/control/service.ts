import type { Done, Route } from './route';

/** The program of a server. Bedrock servers always get the newest version. */
interface ServerProgram {
  readonly serverType: string;
  readonly version?: string;
  readonly paperBuild?: number | null;
}

export interface ServiceRoutes {
  'GET /health': Route<{ readonly ok: true; readonly version: string; readonly uptime: number }>;
  /** Downloads the Paper build that the next `POST /update` installs. The game may run. */
  'POST /update/fetch': Route<Done, { readonly version: string; readonly paperBuild: number }>;
  'POST /update': Route<
    | { readonly updated: true; readonly version: string; readonly build?: number }
    | { readonly updated: boolean; readonly serverType: string },
    ServerProgram
  >;
}
