/*
 * Registers two routes: one fetches a given Paper build, the other replaces the server's program.
 * Only the second is refused while the server runs and takes its turn through
 * `serializeLifecycle`.
 */
import type { FastifyInstance } from 'fastify';
import { editionOf } from '#shared/rules/server-kinds';
import { updateBedrockServer } from './bedrock';
import { config } from './configuration';
import { isServerRunning, serializeLifecycle } from './game';
import { fetchPaperBuild, updateServerJar } from './jars';
import { Refusal } from './refusal';
import { done, route } from './route';

function refuseWhileRunning(): void {
  if (isServerRunning()) throw new Refusal(409, 'Cannot update while server is running');
}

/** Replaces the program of the server. A start waits for the replacement. */
export function registerUpdateRoute(app: FastifyInstance): void {
  route(app, 'POST /update/fetch', async ({ body: { version, paperBuild } }) => {
    if (!version || !paperBuild) throw new Refusal(400, 'version and paperBuild required');
    await fetchPaperBuild(version, paperBuild);
    return done;
  });

  route(app, 'POST /update', ({ body: { serverType, version, paperBuild } }) => {
    if (!serverType) throw new Refusal(400, 'serverType required');
    // Refuses at once, without waiting for a turn behind other work.
    refuseWhileRunning();
    const isBedrock = editionOf(serverType) === 'bedrock';
    if (!isBedrock && !version) throw new Refusal(400, 'version required for paper/vanilla');
    return serializeLifecycle(async () => {
      refuseWhileRunning(); // a start may have finished meanwhile
      // Other editions have passed the version check above, so only Bedrock reaches the last
      // return, which ignores any version sent.
      if (version && !isBedrock) return updateServerJar({ serverType, version, paperBuild });
      return { updated: await updateBedrockServer(config().serverDir), serverType };
    });
  });
}
