/*
 * Connects the console to HTTP: readers follow it over a WebSocket or fetch the kept lines, and
 * commands go the other way to the game. The state lives in the stream module; these handlers only
 * check input and pass it on.
 */
import type { FastifyInstance } from 'fastify';
import { Refusal } from '../refusal';
import { route } from '../route';
import { refreshOnlinePlayers } from './list-command';
import { getBuffer, getOnlinePlayers, sendToGame, subscribe } from './stream';

/** Serves `POST /command` and `POST /console/command`. */
export function answerCommand({ command }: { readonly command?: unknown }): { readonly sent: true } {
  // A command of spaces only passes. While no game runs, `sendToGame` throws, so `sent` is never
  // reported for it.
  if (typeof command !== 'string' || command === '') throw new Refusal(400, 'command required');
  sendToGame(command);
  return { sent: true };
}

export function registerConsoleRoutes(app: FastifyInstance): void {
  app.get('/console/stream', { websocket: true }, (connection, request) =>
    subscribe(connection, request.raw.socket),
  );
  route(app, 'GET /console/history', () => ({ lines: getBuffer() }));
  route(app, 'POST /console/command', ({ body }) => answerCommand(body));
  route(app, 'GET /players/online', () => ({ players: getOnlinePlayers() }));
  route(app, 'POST /players/online', ({ body }) => refreshOnlinePlayers(body.hasPlugins === true));
}
