import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { FastifyInstance, FastifyReply } from 'fastify';
import { config } from '../configuration';
import { answerCommand } from '../console';
import { Refusal } from '../refusal';
import {
  getServerProcess,
  isServerRunning,
  type StartedServer,
  type StartServerBody,
  serializeLifecycle,
  startGameServer,
  stopGameServer,
} from './lifecycle';
import { JavaSecurityAdvisoryError } from './protection';

/** Answers 428 for a start that the user has to agree to first. */
async function answerStart(reply: FastifyReply, start: () => Promise<object>): Promise<object> {
  try {
    return await serializeLifecycle(start);
  } catch (error) {
    if (!(error instanceof JavaSecurityAdvisoryError)) throw error;
    const { message: code, reason, managedJavaUpdate } = error;
    return reply.code(428).send({ code, reason, managedJavaUpdate });
  }
}

export function registerCoreRoutes(app: FastifyInstance): void {
  app.get('/status', () => ({
    running: isServerRunning(),
    pid: getServerProcess()?.pid ?? null,
    serverDir: config().serverDir,
  }));

  app.post<{ Body: StartServerBody }>('/start', ({ body }, reply) =>
    answerStart(reply, async (): Promise<{ started: true } & StartedServer> => {
      if (isServerRunning()) throw new Refusal(409, 'Server already running');
      return { started: true, ...(await startGameServer(body)) };
    }),
  );

  app.post<{ Body: StartServerBody }>('/restart', ({ body }, reply) =>
    answerStart(reply, async (): Promise<{ restarted: true } & StartedServer> => {
      if (isServerRunning()) await stopGameServer();
      return { restarted: true, ...(await startGameServer(body)) };
    }),
  );

  app.post<{ Body: { force?: unknown } }>('/stop', async ({ body }) => {
    const force = body.force === true;
    // A kill waits for nothing, least of all for the polite stop that it is to cut short.
    const isKilled = force && isServerRunning();
    if (isKilled) await stopGameServer(true);
    return serializeLifecycle(async () => {
      if (isServerRunning()) await stopGameServer(force);
      else if (!isKilled) throw new Refusal(409, 'Server not running');
      return { stopped: true };
    });
  });

  app.post<{ Body: { command?: unknown } }>('/command', ({ body }) => answerCommand(body));

  app.get('/files', async () => {
    const { serverDir } = config();
    const entries = await readdir(serverDir, { withFileTypes: true }).catch(() => []);
    return entries.map((entry) => ({
      name: entry.name,
      isDirectory: entry.isDirectory(),
      path: join(serverDir, entry.name),
    }));
  });
}
