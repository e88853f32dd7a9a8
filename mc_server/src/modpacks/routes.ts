/*
 * Lets a client update the existing server of this service from a pack. A request is checked
 * first, then waits for its turn among the lifecycle jobs, and runs under a signal that the
 * shutdown of the service or the loss of the client can abort. `work` shares the latest update
 * with the shutdown handler.
 */
import type { FastifyInstance } from 'fastify';
import { throwIfAborted } from '#node/cancellation';
import { canonicalPath } from '#node/paths';
import { formatStage } from '#shared/texts/stages';
import { config } from '../configuration';
import { addLine } from '../console';
import { isServerRunning, serializeLifecycle } from '../game';
import type { OnStage } from '../jars';
import { Refusal } from '../refusal';
import { route } from '../route';
import { onShutdown } from '../shutdown';
import { normalizeResolvedUrls } from './curseforge-files';
import { updateFromPack } from './existing-server';
import { undoInterruptedUpdate } from './replace-files';

/** The route that installs a pack on an existing server. */
export function registerModpackRoutes(app: FastifyInstance): void {
  // Fastify runs this hook before it listens, so no request can meet a half-replaced server
  // folder.
  app.addHook('onReady', undoInterruptedUpdate);
  const ending = new AbortController();
  let work: Promise<unknown> = Promise.resolve();
  // Aborts first and then waits, which gives an update time to put the old files back. Its error
  // already reaches the client through the route, so it is dropped here.
  onShutdown(async () => {
    ending.abort();
    await work.catch(() => {});
  });

  route(app, 'POST /modpack', async ({ body }, reply) => {
    const { type, zipPath, outputDir = config().serverDir } = body;
    if (!type || !zipPath) throw new Refusal(400, 'type and zipPath are required');
    if (type !== 'curseforge' && type !== 'modrinth') {
      throw new Refusal(400, 'type must be curseforge or modrinth');
    }
    const [output, server] = await Promise.all([outputDir, config().serverDir].map(canonicalPath));
    // Canonical paths are compared, so another spelling of the same folder is accepted.
    if (!output || output !== server) throw new Refusal(400, 'outputDir must be the server folder');
    // When the host ends, nobody would change the server's record.
    const abandoned = new AbortController();
    // `close` also follows a complete answer. `writableFinished` is true then, so only a
    // connection lost earlier aborts the work.
    reply.raw.once('close', () => reply.raw.writableFinished || abandoned.abort());
    const signal = AbortSignal.any([ending.signal, abandoned.signal]);
    const onStage: OnStage = (stage) => addLine(`[Modpack] ${formatStage(stage)}`, 'stdout');
    const run = serializeLifecycle(async () => {
      // Both checks belong inside the queued job, because the client may leave or the server may
      // start while it waits.
      throwIfAborted(signal);
      if (isServerRunning()) throw new Refusal(409, 'Cannot update while server is running');
      const resolved = normalizeResolvedUrls(body.resolvedUrls);
      return updateFromPack(zipPath, { onStage, resolved, signal });
    });
    work = run;
    return { success: true, ...(await run) };
  });
}
