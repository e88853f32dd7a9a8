/*
 * Reads and changes the port and address of the voice chat, and checks both before anything is
 * written.
 */
import type { FastifyInstance } from 'fastify';
import { FailureError } from '#node/failure';
import { Refusal } from '../refusal';
import { route } from '../route';
import { readVoiceChatPlace, writeVoiceChatSettings } from './settings';

/** An address with an optional port; line breaks would add settings to the file. */
const IS_HOST = /^[\w.:[\]-]{1,255}$/;

export function registerVoiceChatRoutes(app: FastifyInstance): void {
  route(app, 'GET /voice-chat', readVoiceChatPlace);

  route(app, 'PUT /voice-chat', async ({ body: { port, voiceHost } }) => {
    if (typeof port !== 'number' || !Number.isInteger(port) || port < 1 || port > 65_535) {
      throw new Refusal(400, 'Invalid local UDP port');
    }
    // Null and undefined pass unchanged, because they differ later: null removes the address that
    // was set, undefined leaves it.
    const host = typeof voiceHost === 'string' ? voiceHost.trim() : voiceHost;
    if (host && !IS_HOST.test(host)) throw new Refusal(400, 'Invalid voice_host');
    // Blank input such as ' ' is trimmed to '' and skips the pattern above.
    if (host === '') throw new FailureError('voiceChatWithoutAddress');
    return { filePath: await writeVoiceChatSettings(port, host) };
  });
}
