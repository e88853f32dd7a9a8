import { timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { folderReturn } from '#node/folders/folder-state';
import { endGameIn } from '#node/game-process';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { PlainResult } from '#shared/types/result';
import type { StoredServer } from '#shared/types/server-record';
import type { TrayServer } from '../../app/tray';
import { killJavaProcessesForDir, stopMcServerForDir } from '../control-service';
import { getServerListSnapshot } from '../list';
import { getCachedServerStatus } from '../live';
import { getCachedServerProperties } from '../properties';
import {
  type RestartOptions,
  ServerRunner,
  type ServerWorkflows,
  type StartOptions,
  type StopOptions,
} from './runner';
import { isStartingUp } from './states';

const runners = new Map<string, ServerRunner>();
let workflows: ServerWorkflows | undefined;

export function provideServerWorkflows(given: ServerWorkflows): void {
  workflows = given;
}

function runnerOf(serverId: string): ServerRunner {
  if (!workflows) throw new Error('provideServerWorkflows must be called before a server starts');
  const runner = runners.get(serverId) ?? new ServerRunner(serverId, workflows);
  runners.set(serverId, runner);
  return runner;
}

/**
 * Resolves when the server is ready for players or the start has failed. Callers share a start that is already running;
 * a server that is stopping starts again after its cleanup.
 */
export const startExistingServer = (
  serverId: string,
  options?: Omit<StartOptions, 'server' | 'onLaunched'>,
): Promise<StartResult> => runnerOf(serverId).start('by hand', options);

/** Starts a server for a scheduled task, without asking the user questions. */
export const startScheduled = (serverId: string): Promise<StartResult> =>
  runnerOf(serverId).start('schedule');

/** Starts a new server for the first time. The caller adds it to the list after a successful start. */
export const startNewServer = (server: StoredServer, onLaunched?: () => void): Promise<StartResult> =>
  runnerOf(server.id).start('creation', { server, onLaunched });

/** Stops a server or cancels its start. The game saves first unless `force` is set. */
export const stopExistingServer = (serverId: string, options?: StopOptions): Promise<PlainResult> =>
  runnerOf(serverId).stop(options);

export const restartExistingServer = (serverId: string, options?: RestartOptions): Promise<StartResult> =>
  runnerOf(serverId).restart('restart', options);

/**
 * Stops an active server while `work` changes its folder, and starts it again afterwards, also when the work has failed.
 * The server keeps running if it could not start again.
 */
export const withServerStopped = <Value>(serverId: string, work: () => Promise<Value>): Promise<Value> =>
  runnerOf(serverId).pauseFor(work);

/**
 * Stops an active server for work on its folder. `onStop` receives whether the caller must start it again, also when the
 * stop fails.
 */
export const pauseServer = (serverId: string, onStop: (mustStartAgain: boolean) => void): Promise<void> =>
  runnerOf(serverId).pause(onStop);

/** Restarts a server for a scheduled task. */
export const restartScheduled = (serverId: string): Promise<StartResult> =>
  runnerOf(serverId).restart('scheduled restart');

/**
 * Kills a server that is still starting, because it has nothing to save. A server that is already online saves first.
 */
export async function cancelStartingServer(
  serverId: string,
  { waitForFullState }: Pick<StopOptions, 'waitForFullState'> = {},
): Promise<PlainResult> {
  const runner = runnerOf(serverId);
  await runner.stop({ waitForFullState, force: isStartingUp(runner.state) });
  return { success: true };
}

/** Whether a server is running, starting or stopping. */
export const isServerActive = (serverId: string): boolean =>
  (runners.get(serverId)?.state ?? 'offline') !== 'offline';

/** Stops the control service of a folder and any game that runs there. */
export async function endServiceOfFolder(serverPath: string): Promise<void> {
  await stopMcServerForDir(serverPath);
  await endGameIn(serverPath);
  await killJavaProcessesForDir(serverPath);
}

/** Stops games that an earlier run of the application left running, in the background. They save first. */
export function cleanServerProcesses(): void {
  for (const server of getServerListSnapshot()) {
    const end = runnerOf(server.id).endLeftover(server);
    end.catch((error) =>
      console.error(`[Cleanup] The leftover game of ${server.name} was not stopped:`, messageOf(error)),
    );
  }
}

/** How long a network or external drive may need to appear after the computer was switched on. */
const MAX_DRIVE_WAIT_MS = 10 * 60_000;
const FOLDER_FAILURES: readonly unknown[] = ['serverFolderMissing', 'serverFilesAway', 'folderSilent'];

async function startOnLaunch({ id, name, serverPath = '' }: StoredServer): Promise<void> {
  console.log(`[AutoStart] Starting server on app launch: ${name} (${id})`);
  const start = async () => {
    const result = await runnerOf(id).start('application');
    if (!result.success) console.error(`[AutoStart] Failed to start server ${id} on launch:`, result.error);
    return result;
  };
  const first = await start();
  if (first.success || !FOLDER_FAILURES.includes(first.failure?.code)) return;
  const isBack = await folderReturn(serverPath, timeLimit(MAX_DRIVE_WAIT_MS)).then(
    () => true,
    () => false,
  );
  const isWanted = getServerListSnapshot().some((server) => server.id === id && server.startOnAppLaunch);
  if (isBack && isWanted) await start();
}

/** Starts, in the background, the servers that are set to start with the application. */
export function startServersOnLaunch(): void {
  for (const server of getServerListSnapshot()) if (server.startOnAppLaunch) void startOnLaunch(server);
}

/** Resolves when all servers have saved and stopped. */
export async function stopAllServers(): Promise<void> {
  const ends = Array.from(runners.values(), async (runner) => {
    const stopped = await runner.stop({ waitForFullState: true });
    if (!stopped.success && runner.state !== 'offline') {
      console.error(`Failed to stop server ${runner.serverId}:`, stopped.error);
    }
  });
  await Promise.all(ends);
}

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
