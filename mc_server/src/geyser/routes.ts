import type { FastifyInstance } from 'fastify';
import { withoutWaitingForNetwork } from '#node/retry';
import { readServerPort } from '../files';
import { isServerRunning, serializeLifecycle } from '../game';
import { Refusal } from '../refusal';
import { installPaperGeyserAndFloodgate } from './installation';
import { updateInstalledGeyser } from './updates';

const done = { success: true };

function refuseWhileRunning(): void {
  if (isServerRunning()) {
    throw new Refusal(409, 'Cannot install Geyser while the Minecraft server is running');
  }
}

export function registerGeyserRoutes(app: FastifyInstance): void {
  app.post<{ Body: { serverType?: string } }>('/geyser/update', ({ body: { serverType } }) =>
    serializeLifecycle(async () => {
      // A jar is not changed below a running game. The next start asks again.
      if (!isServerRunning()) {
        await withoutWaitingForNetwork(() => updateInstalledGeyser(serverType?.trim() || 'paper'));
      }
      return done;
    }),
  );

  app.post<{ Body: { port?: unknown } }>('/paper/geyser-first-setup', ({ body: { port } }) => {
    refuseWhileRunning();
    return serializeLifecycle(async () => {
      refuseWhileRunning(); // a start may have been under way
      await installPaperGeyserAndFloodgate(typeof port === 'number' ? port : await readServerPort());
      return done;
    });
  });
}
