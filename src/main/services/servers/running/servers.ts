import { messageOf } from '#node/errors';
import { endGameIn } from '#node/game-process';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { PlainResult } from '#shared/types/result';
import type { StoredServer } from '#shared/types/server-record';
import type { TrayServer } from '../../app/tray';
import { killJavaProcessesForDir, stopMcServerForDir } from '../control-service';
import { getServerListSnapshot } from '../list';
import { getCachedServerStatus } from '../live';
import { getCachedServerProperties } from '../properties';
import { type ServerRoads, ServerRunner, type StartOptions, type StopOptions } from './runner';
import { isGoingUp } from './states';

const runners = new Map<string, ServerRunner>();
let roads: ServerRoads | undefined;

export function provideServerRoads(given: ServerRoads): void {
  roads = given;
}

function runnerOf(serverId: string): ServerRunner {
  if (!roads) throw new Error('No server can be started before the steps of a start are known');
  const runner = runners.get(serverId) ?? new ServerRunner(serverId, roads);
  runners.set(serverId, runner);
  return runner;
}

/**
 * Answers when the server is ready for players, or will not be. A start that is under way is shared, a server that is
 * just ending is started as soon as nothing is left of its run, and one that is online is left alone.
 */
export const startExistingServer = (
  serverId: string,
  options?: Omit<StartOptions, 'server'>,
): Promise<StartResult> => runnerOf(serverId).start('by hand', options);

/** The same for a task of the server: nobody may be there to answer a question. */
export const startScheduled = (serverId: string): Promise<StartResult> =>
  runnerOf(serverId).start('schedule');

/** Starts a server for the first time. Who creates it puts it on the list once this has succeeded. */
export const startNewServer = (server: StoredServer): Promise<StartResult> =>
  runnerOf(server.id).start('creation', { server });

/** Ends a server, or a start that is under way. Its game saves first, unless it is forced. */
export const stopExistingServer = (serverId: string, options?: StopOptions): Promise<PlainResult> =>
  runnerOf(serverId).stop(options);

export const restartExistingServer = (serverId: string): Promise<StartResult> => runnerOf(serverId).restart();

/** The same for a task of the server. */
export const restartScheduled = (serverId: string): Promise<StartResult> =>
  runnerOf(serverId).restart('scheduled restart');

/** A server that nobody has entered yet has nothing to save. One that came up meanwhile is stopped as usual. */
export async function cancelStartingServer(
  serverId: string,
  { waitForFullState }: Pick<StopOptions, 'waitForFullState'> = {},
): Promise<PlainResult> {
  const runner = runnerOf(serverId);
  await runner.stop({ waitForFullState, force: isGoingUp(runner.state) });
  return { success: true };
}

/** Whether something of the server runs, or is on its way up or down. */
export const isServerActive = (serverId: string): boolean =>
  (runners.get(serverId)?.state ?? 'offline') !== 'offline';

/** Ends the control service of a folder, and whatever game runs there. */
export async function endServiceOfFolder(serverPath: string): Promise<void> {
  await stopMcServerForDir(serverPath);
  await endGameIn(serverPath);
  await killJavaProcessesForDir(serverPath);
}

/** Ends the games that an earlier run of the application has left running. They save first, and nobody waits for them. */
export function cleanServerProcesses(): void {
  for (const server of getServerListSnapshot()) {
    const end = runnerOf(server.id).endLeftover(server);
    end.catch((error) => console.error(`[Cleanup] The folder of ${server.name}:`, messageOf(error)));
  }
}

/** Starts the servers that are marked to start with the application. Nobody waits for them. */
export function startServersOnLaunch(): void {
  for (const { id, name, startOnAppLaunch } of getServerListSnapshot()) {
    if (!startOnAppLaunch) continue;
    console.log(`[AutoStart] Starting server on app launch: ${name} (${id})`);
    void runnerOf(id)
      .start('application')
      .then((result) => {
        if (!result.success)
          console.error(`[AutoStart] Failed to start server ${id} on launch:`, result.error);
      });
  }
}

/** For the end of the application: answers when every world is saved. */
export async function stopAllServers(): Promise<void> {
  const ends = Array.from(runners.values(), async (runner) => {
    const stopped = await runner.stop({ waitForFullState: true });
    if (!stopped.success && runner.state !== 'offline') {
      console.error(`Failed to stop server ${runner.serverId}:`, stopped.error);
    }
  });
  await Promise.all(ends);
}

/** What the tray shows of the servers. */
export const serversForTray = (): readonly TrayServer[] =>
  getServerListSnapshot().map(({ id, name, status, maxPlayers }) => {
    const live = getCachedServerStatus(id);
    return {
      id,
      name,
      liveStatus: live?.status,
      recordedStatus: status,
      onlinePlayers: live?.onlinePlayers?.length,
      maxPlayersProperty: getCachedServerProperties(id)?.['max-players'],
      recordedMaxPlayers: maxPlayers,
    };
  });
