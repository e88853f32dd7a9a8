import type { FastifyInstance } from 'fastify';
import { withoutWaitingForNetwork } from '#node/retry';
import { serializeLifecycle } from '../game';
import { route } from '../route';
import { changesPrograms, findMissingMods, syncConfig } from './sync-config';

/** A start and a synchronisation that changes programs wait for each other. */
export function registerSyncRoute(app: FastifyInstance): void {
  route(app, 'POST /sync-config', async ({ body }, reply) => {
    const sync = () => withoutWaitingForNetwork(() => syncConfig(body)); // the server starts afterwards, even without a network
    const result = await (changesPrograms(body) ? serializeLifecycle(sync) : sync());
    const severe = result.failures.find(({ step }) => step === 'properties' || step === 'geyser');
    return severe ? reply.code(500).send({ error: severe.message, ...result }) : result;
  });

  route(app, 'POST /sync-config/check', async ({ body }) => ({
    missing: await withoutWaitingForNetwork(() => findMissingMods(body)),
  }));
}
