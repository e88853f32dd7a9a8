/*
 * Registers the HTTP routes that report on the game server, start, check, restart and stop it,
 * pass commands to it and list its folder. Starts, checks, restarts and stops run through
 * `serializeLifecycle`, and they look whether a server runs only once it is their turn. A kill is
 * the exception, as it acts before it queues.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { FastifyInstance, FastifyReply } from 'fastify';
import type { JavaSecurityRefusal, StartedServer } from '#shared/types/control/game';
import { config } from '../configuration';
import { answerCommand, getGameVersion } from '../console';
import { Refusal } from '../refusal';
import { done, route } from '../route';
import {
  checkStart,
  getServerProcess,
  hasScriptFailed,
  isServerRunning,
  serializeLifecycle,
  startGameServer,
  stopGameServer,
} from './lifecycle';
import { JavaSecurityAdvisoryError } from './protection';

/** Returns status 428 for a start that needs the user's agreement. */
async function answerStart<Answer>(
  reply: FastifyReply,
  start: () => Promise<Answer>,
): Promise<Answer | FastifyReply> {
  try {
    // Without `await`, a rejected start would leave this function before `catch` could turn it
    // into an answer.
    return await serializeLifecycle(start);
  } catch (error) {
    // Other errors, such as the refusal with 409, go on to the caller.
    if (!(error instanceof JavaSecurityAdvisoryError)) throw error;
    const { reason, managedJavaUpdate } = error;
    const code = 'JAVA_SECURITY_ADVISORY_REQUIRED';
    return reply.code(428).send({ code, reason, managedJavaUpdate } satisfies JavaSecurityRefusal);
  }
}

export function registerCoreRoutes(app: FastifyInstance): void {
  route(app, 'GET /status', () => ({
    running: isServerRunning(),
    pid: getServerProcess()?.pid ?? null,
    serverDir: config().serverDir,
    gameVersion: getGameVersion(),
    hasScriptFailed: hasScriptFailed(),
  }));

  route(app, 'POST /start', ({ body }, reply) =>
    answerStart(reply, async (): Promise<{ started: true } & StartedServer> => {
      // Asked inside the serialized part, because an earlier request may have started the server
      // in the meantime.
      if (isServerRunning()) throw new Refusal(409, 'Server already running');
      return { started: true, ...(await startGameServer(body)) };
    }),
  );

  route(app, 'POST /start/check', ({ body }, reply) =>
    answerStart(reply, async () => {
      await checkStart(body);
      return done;
    }),
  );

  route(app, 'POST /restart', ({ body }, reply) =>
    answerStart(reply, async (): Promise<{ restarted: true } & StartedServer> => {
      // A restart without a running server is a plain start. If the start fails after the stop,
      // the server stays stopped.
      if (isServerRunning()) await stopGameServer();
      return { restarted: true, ...(await startGameServer(body)) };
    }),
  );

  route(app, 'POST /stop', async ({ body }) => {
    // Only the boolean counts; the text "true" or the number 1 leads to an ordinary stop.
    const force = body.force === true;
    // A kill does not wait for a running stop, since its purpose is to cut that short.
    const isKilled = force && isServerRunning();
    if (isKilled) await stopGameServer(true);
    return serializeLifecycle(async () => {
      // After a kill, finding no server here is a success. Without one, it means that there was
      // nothing to stop, hence the 409.
      if (isServerRunning()) await stopGameServer(force);
      else if (!isKilled) throw new Refusal(409, 'Server not running');
      return { stopped: true };
    });
  });

  route(app, 'POST /command', ({ body }) => answerCommand(body));

  route(app, 'GET /files', async () => {
    const { serverDir } = config();
    // A folder that is missing or cannot be read gives an empty list. Entries are not resolved, so
    // a link to a folder has `isDirectory` false.
    const entries = await readdir(serverDir, { withFileTypes: true }).catch(() => []);
    return entries.map((entry) => ({
      name: entry.name,
      isDirectory: entry.isDirectory(),
      path: join(serverDir, entry.name),
    }));
  });
}
