import { existsSync } from 'node:fs';
import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { Step } from '#node/steps';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { StoredServer } from '#shared/types/server-record';
import { analyticsService } from '../../app/analytics';
import { sendToRenderer } from '../../app/broadcast';
import { McServerHttpError, relayPerformanceWs, spawnMcServerForDir } from '../control-service';
import { checkAndFixJavaPath } from '../java';
import { getServerRecord, isServerFolderHeld, updateServerInList } from '../list';
import { addLogLineToCache, broadcastPerformanceUpdate, clearLogCacheForServer, sendCommand } from '../live';
import { ensureCleanLogs } from './current-log';
import { needsFloodgate, withFloodgate } from './floodgate';
import { askForGame } from './game';
import { startMcServerWithSecurity } from './java-security';
import { claimListenPort } from './listen-port';
import type { Run } from './run';
import { syncFolder } from './settings';
import { StartFailure } from './start-failure';

const DEFAULT_JAVA = 'java';
/** How long a game that is on its way out may take until another can be launched. */
const RETRY_MS = 3000;
const GREETING_MS = 750;

/** A run begins with what the record says at that moment. */
export async function findServer(serverId: string): Promise<StoredServer> {
  const server = await getServerRecord(serverId);
  if (!server) throw new StartFailure('SERVER_NOT_FOUND', `Server ${serverId} not found`);
  return server;
}

/** Tells the player what a start does at this moment. */
function tellStage(serverId: string, stage: string): void {
  addLogLineToCache(serverId, stage);
  sendToRenderer(IPC_CHANNELS.SERVER_STATUS_UPDATE, { serverId, status: stage });
}

function checkFolder({ id, name, serverPath }: StoredServer): void {
  if (isServerFolderHeld(id)) throw new Error(`${name} is being moved, copied or removed`);
  if (!serverPath) throw new Error(`Server path not found for serverId: ${id}`);
  if (!existsSync(serverPath)) throw new Error(`The folder of ${name} is missing: ${serverPath}`);
}

/** The Java to run on, which may have to be found or fetched anew. */
async function findJava(
  { serverId, signal }: Run,
  { serverType, javaPath = DEFAULT_JAVA }: StoredServer,
): Promise<string> {
  if (serverType === 'bedrock') return javaPath;
  const onStage = (stage: string) => tellStage(serverId, stage);
  const java = await checkAndFixJavaPath(javaPath, serverId, { onStage, signal });
  if (java.ok) return java.javaPath;
  throw new StartFailure(
    'JAVA_PATH_INVALID',
    `Java executable not found at ${javaPath}`,
    ". Please update your server's Java path.",
    { javaPath },
  );
}

const isRunningAlready = (error: unknown) =>
  (error instanceof McServerHttpError && error.status === 409) || /already running/i.test(messageOf(error));

/** Launches the game, or finds that it runs already. */
async function launchGame(run: Run, server: StoredServer): Promise<void> {
  const { service, serverId, signal } = run;
  if (!service) throw new Error('A game cannot be launched without its control service');
  const launch = () =>
    startMcServerWithSecurity(
      service,
      {
        javaPath: server.javaPath ?? DEFAULT_JAVA,
        ramMB: server.ram,
        noNogui: server.enableNogui === false,
        extraJvmArgs: server.jvmArgs ?? [],
      },
      {
        serverId,
        serverDirectory: server.serverPath ?? '',
        serverName: server.name,
        signal,
        onRuntimeResolved: (javaPath) =>
          updateServerInList(serverId, { javaPath }).catch((error) =>
            console.error('[startExistingServer] Could not save updated Java path:', error),
          ),
      },
    );
  const started = await launch().catch(async (error) => {
    if (!isRunningAlready(error)) throw error;
    const game = await askForGame(service);
    run.isFound = game?.running === true;
    if (run.isFound) return game;
    await abortableSleep(RETRY_MS, signal);
    return launch();
  });
  run.launchedAt = Date.now();
  run.pid = started?.pid ?? (await askForGame(service))?.pid ?? undefined;
}

/** From the wish to play to a launched game. */
export function startSteps(run: Run, found: StoredServer): readonly Step[] {
  const { serverId, signal } = run;
  const { serverPath = '' } = found;
  let server = found;
  return [
    { name: 'folder', run: () => checkFolder(server), onFailure: 'ends' },
    { name: 'empty console', run: () => clearLogCacheForServer(serverId) },
    { name: 'port', run: () => claimListenPort(server), onFailure: 'ends' },
    {
      name: 'Java',
      run: async () => {
        server = { ...server, javaPath: await findJava(run, server) };
      },
      onFailure: 'ends',
    },
    { name: 'stage', run: () => tellStage(serverId, 'Starting server') },
    { name: 'empty log', run: () => ensureCleanLogs(serverPath) },
    {
      name: 'control service',
      run: async () => {
        run.service = await spawnMcServerForDir(serverPath, server.javaPath ?? DEFAULT_JAVA);
      },
      onFailure: 'ends',
    },
    {
      name: 'Floodgate beside Geyser',
      run: async () => {
        if (!needsFloodgate(server)) return;
        server = { ...server, ...withFloodgate(server) };
        await updateServerInList(serverId, withFloodgate);
      },
    },
    {
      name: 'folder in line with the record',
      run: () => run.service && syncFolder(run.service, server, signal),
    },
    { name: 'game', run: () => launchGame(run, server), onFailure: 'ends' },
  ];
}

/** What begins when a server is ready for players. None of it can fail the start. */
export function onlineSteps(run: Run): readonly Step[] {
  const { serverId, service, signal } = run;
  const now = Date.now();
  return [
    { name: 'times', run: () => updateServerInList(serverId, { lastActive: now, lastStartedAt: now }) },
    { name: 'analytics', run: () => void analyticsService.track('server_start_succeeded', { serverId }) },
    {
      name: 'greeting',
      run: async () => {
        await abortableSleep(GREETING_MS, signal);
        await sendCommand(serverId, '/say VezorIvarive Setup Complete');
      },
    },
    {
      name: 'performance',
      run: () =>
        service &&
        run.follow(
          relayPerformanceWs(service.url, service.token, serverId, (point) =>
            broadcastPerformanceUpdate(serverId, point),
          ),
        ),
    },
  ];
}
