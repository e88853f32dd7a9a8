import type { Done, Route } from './route';

export interface FileRoutes {
  'GET /properties': Route<{ readonly content: string }>;
  /** `before`: the text that the new one was made of. Refuses with 409 when another one stands there by now. */
  'PUT /properties': Route<Done, { readonly content: string; readonly before?: string }>;
  /** Replaces a list inside the server folder, such as `ops.json`. */
  'PUT /files/json': Route<Done, { readonly fileName: string; readonly data: readonly unknown[] }>;
  'DELETE /files/player-data': Route<
    Done & { readonly deleted: readonly string[] },
    { readonly playerId: string; readonly worldName?: string }
  >;
  /** A picture of type PNG. */
  'GET /icon': Route<Uint8Array>;
  'PUT /icon': Route<Done, Uint8Array>;
}
