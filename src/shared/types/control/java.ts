import type { Route } from './route';

/** The runtimes that the application manages; `version` is a major version. */
export interface JavaRoutes {
  'GET /java': Route<{ readonly javas: readonly { readonly version: string; readonly path: string }[] }>;
  'GET /java/:version/path': Route<{ readonly path: string }>;
  'POST /java/:version/install': Route<{ readonly installed: true }>;
}
