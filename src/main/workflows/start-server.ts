import { FailureError } from '#node/failure';
import type { Step } from '#node/steps';
import { formatStage, stageOf } from '#shared/texts/stages';
import { analyticsService } from '../services/app/analytics';
import { followSwitches, listLoaderApi } from '../services/content/installed';
import { handleTunnelExposure, writePublicAddress } from '../services/network/exposure';
import { configureGeyser } from '../services/network/geyser';
import { startPublicStatusPollingForServer } from '../services/network/reachability';
import { openHostTunnels, openTunnels, serverPortOf } from '../services/network/tunnels';
import { configureVoiceChat } from '../services/network/voice-chat';
import { publishServers } from '../services/online/server-rows';
import { hostsForOthers, prepareToHost, startRegularUploads } from '../services/online/shared-worlds';
import { runDueBackups } from '../services/servers/backups';
import { relayPerformanceWs, spawnMcServerForDir } from '../services/servers/control-service';
import { buildServerContentProps } from '../services/servers/creation';
import { updateServerInList } from '../services/servers/list';
import {
  addLogLineToCache,
  broadcastPerformanceUpdate,
  clearLogCacheForServer,
  forgetServerEnd,
  showWarningInConsole,
} from '../services/servers/live';
import { offerPack, reconcileResourcePack } from '../services/servers/resource-packs';
import {
  addFloodgate,
  checkFolder,
  checkMods,
  claimServerPorts,
  endLeftoverGame,
  ensureCleanLogs,
  findJava,
  finishRestoreBeforeStart,
  launchGame,
  type Run,
  recordRunningGame,
  reportStage,
  type StartReason,
  saveGameVersion,
  saveJavaOfScript,
  saveLoader,
  saveStart,
  sendGreeting,
  syncServerFolder,
} from '../services/servers/running';
import { runTasksOn } from '../services/servers/tasks';
import { protectFromLog4j } from '../services/servers/versions';
import { followGameRules, mapServerPropertiesToLevelDat } from '../services/servers/world-settings';

const startReasons = (...reasons: readonly StartReason[]) => reasons;

/**
 * The steps that launch a game. No step writes into the folder before a game that may still run there has ended. A
 * failure or a cancellation leads to the steps of `stopServer`.
 */
export const startServer: readonly Step<Run>[] = [
  { name: 'check server folder', run: checkFolder, limitMs: 20_000, onFailure: 'abort' },
  { name: 'clear console', run: ({ serverId }) => clearLogCacheForServer(serverId) },
  // A leftover game would keep the port and write to the same world.
  {
    name: 'end leftover game',
    run: endLeftoverGame,
    after: ['check server folder', 'clear console'],
    onFailure: 'abort',
  },
  {
    // Otherwise the game of the old record would open a restored world.
    name: 'finish interrupted restore',
    run: finishRestoreBeforeStart,
    after: ['end leftover game'],
    onFailure: 'abort',
    skipFor: startReasons('creation'),
  },
  {
    // A newer copy of a shared world can change the port, the version or the Java.
    name: 'claim shared world',
    run: prepareToHost,
    after: ['end leftover game', 'finish interrupted restore'],
    onFailure: 'abort',
    skipFor: startReasons('creation'),
  },
  {
    name: 'claim ports',
    run: claimServerPorts,
    after: ['end leftover game', 'claim shared world'],
    limitMs: 10_000,
    onFailure: 'abort',
  },
  { name: 'find Java', run: findJava, onFailure: 'abort' },
  { name: 'report start', run: ({ serverId }) => reportStage(serverId, stageOf('startingServer')) },
  {
    name: 'rotate log',
    run: ({ record }) => ensureCleanLogs(record.serverPath ?? ''),
    after: ['end leftover game'],
    limitMs: 10_000,
  },
  {
    name: 'start control service',
    run: async (run) => {
      const { serverPath = '', javaPath = 'java' } = run.record;
      run.service = await spawnMcServerForDir(serverPath, javaPath);
    },
    after: ['check server folder', 'find Java'],
    onFailure: 'abort',
    onCancel: 'finish',
  },
  { name: 'add Floodgate', run: addFloodgate },
  {
    // A world that is loaded without one of its mods permanently loses the blocks of that mod.
    name: 'follow switched mods',
    run: ({ serverId }) => followSwitches(serverId),
    after: ['claim shared world'],
    onFailure: 'abort',
    skipFor: startReasons('creation', 'crash'),
  },
  {
    name: 'sync server folder',
    run: syncServerFolder,
    after: ['claim ports', 'start control service', 'add Floodgate', 'follow switched mods'],
    onFailure: 'report',
    // After a crash, the server restarts with unchanged files.
    skipFor: startReasons('crash'),
  },
  {
    // Players need the library of the mod loader too, such as Fabric API.
    name: 'list loader API',
    run: ({ serverId, record }) =>
      listLoaderApi(serverId).catch((cause) => {
        throw new FailureError('contentNotInLine', { server: record.name }, { cause });
      }),
    after: ['sync server folder'],
    limitMs: 10_000,
    onFailure: 'report',
    skipFor: startReasons('creation', 'crash'), // a new server is not in the list yet
  },
  {
    name: 'configure Geyser',
    run: configureGeyser,
    // The sync creates Geyser's configuration, which contains the port of the server.
    after: ['claim ports', 'sync server folder'],
    limitMs: 10_000,
    onFailure: 'report',
    skipFor: startReasons('crash'),
  },
  {
    name: 'configure voice chat',
    run: configureVoiceChat,
    after: ['claim ports', 'sync server folder'],
    limitMs: 10_000,
    onFailure: 'report',
    skipFor: startReasons('crash'),
  },
  {
    name: 'set public Bedrock address',
    run: ({ record }, signal) => writePublicAddress(record, signal),
    after: ['claim ports', 'sync server folder'],
    limitMs: 10_000,
  },
  {
    name: 'confirm ports of copy',
    // The copy has ports of its own now.
    run: ({ serverId, record }) =>
      record.isFreshCopy && updateServerInList(serverId, { isFreshCopy: undefined }),
    after: ['claim ports', 'configure Geyser', 'configure voice chat'],
    limitMs: 10_000,
  },
  {
    name: 'offer resource pack',
    run: ({ record }) => offerPack(record),
    after: ['sync server folder'],
    limitMs: 10_000,
  },
  {
    name: 'check required mods',
    run: checkMods,
    after: ['sync server folder'],
    onFailure: 'abort',
    skipFor: startReasons('crash'),
  },
  {
    name: 'update level.dat',
    run: ({ record }, signal) => mapServerPropertiesToLevelDat(record, signal),
    // Runs after all changes to server.properties and before the game opens the world.
    after: ['end leftover game', 'sync server folder'],
    limitMs: 10_000,
    onFailure: 'report',
  },
  {
    name: 'record running game',
    run: recordRunningGame,
    after: ['claim ports', 'sync server folder', 'list loader API'],
    limitMs: 10_000,
  },
  {
    // Players can take over old versions through the Log4j vulnerability.
    name: 'protect from Log4j attacks',
    run: async (run) => {
      run.log4jFix = await protectFromLog4j(run.record);
    },
    // These steps decide which version runs.
    after: ['find Java', 'sync server folder'],
    onFailure: 'abort',
  },
  {
    name: 'launch game',
    run: launchGame,
    after: [
      'claim ports',
      'find Java',
      'rotate log',
      'start control service',
      'check required mods',
      'update level.dat',
      'protect from Log4j attacks',
    ],
    onFailure: 'abort',
  },
];

/** Steps that run once a server is ready for players. Their failures do not fail the start. */
export const serverIsOnline: readonly Step<Run>[] = [
  { name: 'forget last end', run: ({ serverId }) => forgetServerEnd(serverId), mode: 'background' },
  { name: 'save game version', run: saveGameVersion, limitMs: 2000 },
  { name: 'save loader', run: saveLoader, after: ['save game version'], limitMs: 10_000 },
  { name: 'save Java of start script', run: saveJavaOfScript, mode: 'background', limitMs: 30_000 },
  {
    name: 'save start',
    run: saveStart,
    after: ['save game version', 'save loader'],
    skipFor: startReasons('creation'), // a new server is not in the list yet
  },
  {
    name: 'sync game rules',
    run: ({ record, signal }) => followGameRules(record, signal),
    after: ['save game version'],
    mode: 'background',
  },
  {
    name: 'track start',
    run: async ({ serverId, record }) =>
      analyticsService.track('server_start_succeeded', {
        serverId,
        ...(await buildServerContentProps(record)),
      }),
    mode: 'background',
  },
  {
    // Before the game listens, a tunnel could lead players to another program on that port.
    name: 'open tunnels',
    run: async ({ serverId, record }, signal) => {
      const open = (await hostsForOthers(record)) ? openHostTunnels : openTunnels;
      const notice = await open(serverId, signal);
      if (!notice) return;
      if ('failure' in notice) showWarningInConsole(serverId, notice.failure);
      else addLogLineToCache(serverId, formatStage(notice), notice);
    },
    mode: 'background',
    skipFor: startReasons('creation'),
  },
  {
    name: 'open friend access',
    run: ({ record }) => handleTunnelExposure(record, serverPortOf(record)),
    mode: 'background',
  },
  { name: 'publish online state', run: publishServers, mode: 'background' },
  {
    name: 'check reachability',
    run: ({ serverId, signal }) => startPublicStatusPollingForServer(serverId, signal),
    after: ['open tunnels'],
  },
  {
    name: 'stream performance',
    run: (run) => {
      const { service, serverId } = run;
      if (!service) return;
      run.onEnd(
        relayPerformanceWs(service, serverId, (point) => broadcastPerformanceUpdate(serverId, point)),
      );
    },
  },
  {
    name: 'sync resource pack',
    run: ({ serverId }) => reconcileResourcePack(serverId),
    mode: 'background',
    skipFor: startReasons('creation'),
  },
  { name: 'schedule world uploads', run: startRegularUploads, mode: 'background' },
  { name: 'schedule backups', run: runDueBackups, mode: 'background' },
  { name: 'send greeting', run: sendGreeting },
  {
    name: 'run "on start" tasks',
    run: ({ serverId }, signal) => runTasksOn(serverId, 'on_start', signal),
    after: ['send greeting'],
    mode: 'background',
    skipFor: startReasons('creation'),
  },
];
