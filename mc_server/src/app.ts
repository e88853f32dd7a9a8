/*
 * Builds the Fastify application that all route groups share. A request passes the token check
 * first, then the parser for its content type, then the step that fills in a missing body, and
 * then its handler; whatever is thrown on the way ends in the error handler. Requests also report
 * to the activity counters, which the idle watchdog reads. The plugins are awaited before the
 * hooks and routes are added, because both depend on them.
 */
import { createHash, timingSafeEqual } from 'node:crypto';
import cors from '@fastify/cors';
import websocket from '@fastify/websocket';
import fastify, { type FastifyInstance, type FastifyRequest } from 'fastify';
import { messageOf } from '#node/errors';
import { knownFailureOf } from '#node/failure';
import type { ControlRefusal } from '#shared/types/control/route';
import { version } from '../../package.json';
import { beginRequest, touchActivity } from './activity';
import { registerBackupRoutes } from './backups';
import { config } from './configuration';
import { registerConsoleRoutes } from './console';
import { registerModRoutes, registerPluginRoutes } from './content';
import { registerFileRoutes } from './files';
import { registerCoreRoutes } from './game';
import { registerGeyserRoutes } from './geyser';
import { registerJavaRoutes } from './java';
import { registerJobRoutes } from './jobs';
import { registerModpackRoutes } from './modpacks';
import { registerPerformanceRoutes } from './performance';
import { registerPlayerRoutes } from './players';
import { Refusal } from './refusal';
import { route } from './route';
import { registerSyncRoute } from './sync';
import { registerUpdateRoute } from './update';
import { registerVoiceChatRoutes } from './voice-chat';

const ROUTE_GROUPS: readonly ((app: FastifyInstance) => void)[] = [
  registerCoreRoutes,
  registerUpdateRoute,
  registerSyncRoute,
  registerConsoleRoutes,
  registerJobRoutes,
  registerFileRoutes,
  registerBackupRoutes,
  registerJavaRoutes,
  registerPlayerRoutes,
  registerPerformanceRoutes,
  registerModRoutes,
  registerPluginRoutes,
  registerModpackRoutes,
  registerGeyserRoutes,
  registerVoiceChatRoutes,
];

/** Above Fastify's 1 MiB, because requests contain long file lists and pictures. */
const LONGEST_BODY = 64 * 1024 * 1024;

/**
 * The HTTP application. Route handlers return objects, and throw a `Refusal` for errors that the caller can solve.
 * `request.body` is `{}` when a request has none.
 */
export async function buildApp(): Promise<FastifyInstance> {
  const app = fastify({ logger: true, bodyLimit: LONGEST_BODY, forceCloseConnections: true });
  // Registered before the token check, so that its own hook answers preflight requests first.
  // Browsers send those without an `Authorization` header, and a 401 would block every call from a
  // web page.
  await app.register(cors, { origin: true, methods: ['GET', 'POST', 'PUT', 'DELETE'] });
  await app.register(websocket);

  // `beginRequest()` counts at once, and the function it returns runs on `close`, which also comes
  // when the caller disconnects early. Otherwise the counter would stay above zero and the service
  // would never become idle.
  app.addHook('onRequest', async (request, reply) => {
    // An open console stream does not keep an idle service alive; an event stream of a job does.
    if (request.ws) touchActivity();
    else reply.raw.once('close', beginRequest());
    return hasToken(request) ? undefined : reply.code(401).send({ error: 'Unauthorized' });
  });
  app.addHook('preValidation', async (request) => {
    request.body ??= {};
  });
  app.setErrorHandler((error, request, reply) => {
    if (error instanceof Refusal) return reply.code(error.status).send({ error: error.message });
    // Errors of Fastify carry their own status, such as 413 for a body above the limit. Further
    // down they would become a 500.
    if (isOfFramework(error)) return reply.send(error);
    request.log.error(error);
    const failure = knownFailureOf(error);
    return reply.code(500).send({ error: messageOf(error), failure } satisfies ControlRefusal);
  });

  const readJson = app.getDefaultJsonParser('error', 'error');
  app.removeContentTypeParser('application/json');
  // Fastify's own parser refuses an empty body that is declared as JSON. Here it counts as `{}`,
  // and other texts still go to that parser.
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, body, done) => {
    if (body === '') done(null, {});
    else readJson(request, String(body), done);
  });
  app.addContentTypeParser(
    'image/png',
    { parseAs: 'buffer' },
    async (_request: unknown, body: unknown) => body,
  );

  route(app, 'GET /health', () => ({ ok: true, version, uptime: process.uptime() }));
  for (const register of ROUTE_GROUPS) register(app);
  return app;
}

/**
 * `timingSafeEqual` throws when its inputs differ in length. Digests have 32 bytes for a text of
 * any length.
 */
const digest = (text: string) => createHash('sha256').update(text).digest();

function hasToken({ headers }: FastifyRequest): boolean {
  const { authToken } = config();
  // Without a match `exec` returns null, and `given` falls back to an empty text instead of
  // throwing.
  const [, given = ''] = /^Bearer (.*)$/s.exec(headers.authorization ?? '') ?? [];
  return authToken !== '' && timingSafeEqual(digest(given), digest(authToken));
}

const isOfFramework = (error: unknown) =>
  error instanceof Error && 'code' in error && String(error.code).startsWith('FST_');
