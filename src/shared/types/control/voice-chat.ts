import type { Route } from './route';

export interface VoiceChatRoutes {
  /** Where Simple Voice Chat listens. None when the server has none, or when it shares the port of the game. */
  'GET /voice-chat': Route<{ readonly port?: number }>;
  /**
   * Has it listen on a port, and players look for it at the address of its tunnel. Null takes back the address of a
   * former tunnel, and leaves one that the user has set. Absent leaves any. Answers the first file that this is about.
   */
  'PUT /voice-chat': Route<
    { readonly filePath: string },
    { readonly port: number; readonly voiceHost?: string | null }
  >;
}
