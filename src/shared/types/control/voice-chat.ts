import type { Route } from './route';

export interface VoiceChatRoutes {
  /**
   * The port of Simple Voice Chat, and the address that it tells players. No port when the server has no voice chat, or
   * when it uses the game's port.
   */
  'GET /voice-chat': Route<{ readonly port?: number; readonly voiceHost?: string }>;
  /**
   * Sets the voice chat's port, and the address at which players reach it. Null removes the address of a former
   * tunnel, but keeps one that the user has set. Absent changes no address. Returns the path of the first changed
   * file.
   */
  'PUT /voice-chat': Route<
    { readonly filePath: string },
    { readonly port: number; readonly voiceHost?: string | null }
  >;
}
