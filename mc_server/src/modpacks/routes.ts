import type { FastifyInstance } from 'fastify';
import { throwIfAborted } from '#node/cancellation';
import { isModrinthPack } from '#node/pack-index';
import { canonicalPath, isWithin } from '#node/paths';
import { formatStage } from '#shared/texts/stages';
import { config } from '../configuration';
import { addLine } from '../console';
import { isServerRunning, serializeLifecycle } from '../game';
import type { OnStage } from '../jars';
import { Refusal } from '../refusal';
import { route } from '../route';
import { onShutdown } from '../shutdown';
import { normalizeResolvedUrls } from './curseforge-files';
import { processCurseForgeModpack, processMrpack } from './existing-server';

/** Routes that install packs on existing servers. */
export function registerModpackRoutes(app: FastifyInstance): void {
  const ending = new AbortController();
  const { signal } = ending;
  let work: Promise<unknown> = Promise.resolve();
  onShutdown(async () => {
    ending.abort();
    await work.catch(() => {});
  });

  route(app, 'POST /modpack', async ({ body }) => {
    const { type, zipPath, outputDir = config().serverDir } = body;
    if (!type || !zipPath) throw new Refusal(400, 'type and zipPath are required');
    if (type !== 'curseforge' && type !== 'modrinth') {
      throw new Refusal(400, 'type must be curseforge or modrinth');
    }
    const [output, server] = await Promise.all([outputDir, config().serverDir].map(canonicalPath));
    if (!output || !server || !isWithin(output, server)) {
      throw new Refusal(400, 'outputDir lies outside the server folder');
    }
    const onStage: OnStage = (stage) => addLine(`[Modpack] ${formatStage(stage)}`, 'stdout');
    const run = serializeLifecycle(async () => {
      throwIfAborted(signal);
      if (isServerRunning()) throw new Refusal(409, 'Cannot update while server is running');
      const isOfModrinth = type === 'modrinth' || (await isModrinthPack(zipPath).catch(() => false));
      if (isOfModrinth) return processMrpack(zipPath, outputDir, onStage, signal);
      const resolved = normalizeResolvedUrls(body.resolvedUrls);
      return processCurseForgeModpack(zipPath, outputDir, { onStage, resolved, signal });
    });
    work = run;
    return { success: true, ...(await run) };
  });
}
