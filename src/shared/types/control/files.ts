import type { Done, Route } from './route';

export interface FileRoutes {
  'GET /properties': Route<{ readonly content: string }>;
  /** `before` is the text before the change. Refused with 409 when the file has changed meanwhile. */
  'PUT /properties': Route<Done, { readonly content: string; readonly before?: string }>;
  /** Replaces a list in the server folder, such as `ops.json`. */
  'PUT /files/json': Route<Done, { readonly fileName: string; readonly data: readonly unknown[] }>;
  'DELETE /files/player-data': Route<
    Done & { readonly deleted: readonly string[] },
    { readonly playerId: string; readonly worldName?: string }
  >;
  /** A PNG picture. */
  'GET /icon': Route<Uint8Array>;
  'PUT /icon': Route<Done, Uint8Array>;
}
