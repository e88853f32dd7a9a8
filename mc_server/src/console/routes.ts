import type { FastifyInstance } from 'fastify';
import { Refusal } from '../refusal';
import { getBuffer, getOnlinePlayers, sendToGame, subscribe } from './stream';

/** `POST /command` and `POST /console/command` are one. */
export function answerCommand({ command }: { readonly command?: unknown }): { readonly sent: true } {
  if (typeof command !== 'string' || command === '') throw new Refusal(400, 'command required');
  sendToGame(command);
  return { sent: true };
}

export function registerConsoleRoutes(app: FastifyInstance): void {
  app.get('/console/stream', { websocket: true }, (connection, request) =>
    subscribe(connection, request.raw.socket),
  );
  app.get('/console/history', () => ({ lines: getBuffer() }));
  app.post<{ Body: { command?: unknown } }>('/console/command', ({ body }) => answerCommand(body));
  app.get('/players/online', () => ({ players: getOnlinePlayers() }));
}
