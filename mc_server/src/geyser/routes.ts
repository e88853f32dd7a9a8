/*
 * Turns HTTP requests into calls of the Geyser modules. Work that installs or replaces jars runs
 * inside serializeLifecycle and checks there that the game is stopped, while connections and
 * health checks go straight through. An update during a game is skipped and still answers as done,
 * whereas a first setup is refused with 409.
 */
import type { FastifyInstance } from 'fastify';
import { withoutWaitingForNetwork } from '#node/retry';
import { readServerPort } from '../files';
import { isServerRunning, serializeLifecycle } from '../game';
import { Refusal } from '../refusal';
import { done, route } from '../route';
import { configureConnections, readConnections } from './configuration';
import { checkGeyserHealth } from './health';
import { installPaperGeyserAndFloodgate } from './installation';
import { updateInstalledGeyser } from './updates';

function refuseWhileRunning(): void {
  if (isServerRunning()) {
    throw new Refusal(409, 'Cannot install Geyser while the Minecraft server is running');
  }
}

export function registerGeyserRoutes(app: FastifyInstance): void {
  route(app, 'POST /geyser/update', ({ body: { serverType, version = '' } }) =>
    serializeLifecycle(async () => {
      // A jar is not replaced while the game runs. The next start checks again.
      if (!isServerRunning()) {
        await withoutWaitingForNetwork(() => updateInstalledGeyser(serverType?.trim() || 'paper', version));
      }
      return done;
    }),
  );

  // The rest of the body is passed on as it came, because an absent `tunnel` and `tunnel: null`
  // differ: the first leaves the signalling unchanged, the second ends our tunnel.
  route(app, 'POST /geyser/place', async ({ body: { serverType, ...way } }) => ({
    port: await configureConnections(serverType, way),
  }));

  route(app, 'POST /geyser/connections', ({ body: { serverType } }) => readConnections(serverType));

  route(app, 'POST /geyser/health', ({ body: { serverType, tunnel } }) =>
    checkGeyserHealth(serverType, tunnel),
  );

  route(app, 'POST /paper/geyser-first-setup', ({ body: { port, version = '' } }) => {
    // Checked before queueing as well, so that a running game is refused without waiting for other
    // lifecycle work.
    refuseWhileRunning();
    return serializeLifecycle(async () => {
      refuseWhileRunning(); // a start may have finished meanwhile
      // Anything but a number counts as no port, and the server's own port is read instead.
      const javaPort = typeof port === 'number' ? port : await readServerPort();
      await installPaperGeyserAndFloodgate(javaPort, version);
      return done;
    });
  });
}
