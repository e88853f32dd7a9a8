import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { type InstalledGame, installGame } from '../../../../../../sandbox/game';
import { WatchingWindow } from './window';

/** The host's servers with a folder of their own, real control services and the stand-in game. */
export async function stageServers() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'vezorivarive-runs-')));
  process.argv.push(`--user-data=${join(folder, 'user-data')}`);
  // The imports below are dynamic and must follow this reset, so that they start with new module
  // state.
  vi.resetModules();
  const { receiveFromPage } = await import('../../../../channels');
  const { setBroadcastRendererWindow } = await import('../../../app/broadcast');
  const list = await import('../../list');
  const services = await import('../../control-service');
  const runtime = { ...(await import('../../live')), ...(await import('..')) };
  const { serverRoads } = await import('../../../../roads');
  const page = new WatchingWindow(receiveFromPage);
  setBroadcastRendererWindow(page.window);
  list.registerServerListHandlers(runtime);
  runtime.registerServerLiveHandlers();
  runtime.registerServerRunHandlers({
    roads: serverRoads,
    mainWindow: () => page.window,
    desktop: { openPath: async () => {}, openLink: async () => {} },
  });
  return {
    folder,
    page,
    list,
    services,
    runtime,
    /** Adds a server whose game is the stand-in, and answers its folder. */
    async addServer(
      id: string,
      fields: Partial<StoredServer> = {},
      game: InstalledGame = {},
    ): Promise<string> {
      const serverPath = join(folder, id);
      await installGame(serverPath, game);
      await list.upsertServerInList({ id, name: id, serverPath, serverType: 'vanilla', ram: 256, ...fields });
      return serverPath;
    },
    async leave(): Promise<void> {
      await runtime.stopAllServers();
      await services.stopAllMcServers();
      // Comes after both stops, because Windows does not delete files that a running program holds
      // open; the retries cover files released late.
      rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
    },
  };
}
