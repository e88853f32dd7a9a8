import { join } from 'node:path';
import type { StoredServer } from '#shared/types/server-record';
import { type InstalledGame, installGame } from '../../../../../../sandbox/game';
import type { StandIn } from '../../../../../../sandbox/stand-in';
import { setUpHost } from '../../../../testing/host';

/** Sets up the host's server services with a temporary folder, real control services and a simulated game. */
export async function setUpServers(...standIns: readonly StandIn[]) {
  const { folder, page, leave } = await setUpHost(...standIns);
  const list = await import('../../list');
  const services = await import('../../control-service');
  const runtime = { ...(await import('../../live')), ...(await import('..')) };
  const { serverWorkflows } = await import('../../../../workflows');
  list.registerServerListHandlers(runtime);
  runtime.registerServerLiveHandlers();
  runtime.registerServerRunHandlers({
    workflows: serverWorkflows,
    mainWindow: () => page.window,
    desktop: { openPath: async () => {}, openLink: async () => {} },
  });
  return {
    folder,
    page,
    list,
    services,
    runtime,
    /** Adds a server with the simulated game and returns its folder. */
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
      // Windows deletes no folder that is watched.
      await Promise.all(list.getServerListSnapshot().map(({ id }) => runtime.stopWatchersAsync(id)));
      await leave();
    },
  };
}
