import type { Step } from '#node/steps';
import { stageOf, wordStage } from '#shared/texts/stages';
import { analyticsService } from '../services/app/analytics';
import { listLoaderApi } from '../services/content/installed';
import { handleTunnelExposure, placePublicAddress } from '../services/network/exposure';
import { placeGeyser } from '../services/network/geyser';
import { startPublicStatusPollingForServer } from '../services/network/reachability';
import { openHostTunnels, openTunnels, serverPortOf } from '../services/network/tunnels';
import { placeVoiceChat } from '../services/network/voice-chat';
import { showServers } from '../services/online/server-rows';
import { hostsForOthers, hostWorld, keepUploading } from '../services/online/shared-worlds';
import { keepBackingUp } from '../services/servers/backups';
import { relayPerformanceWs, spawnMcServerForDir } from '../services/servers/control-service';
import { buildServerContentProps } from '../services/servers/creation';
import { updateServerInList } from '../services/servers/list';
import {
  addLogLineToCache,
  broadcastPerformanceUpdate,
  clearLogCacheForServer,
  warnInConsole,
} from '../services/servers/live';
import { reconcileResourcePack } from '../services/servers/resource-packs';
import {
  addFloodgate,
  bringFolderInLine,
  checkFolder,
  checkMods,
  endLeftoverGame,
  ensureCleanLogs,
  findJava,
  greet,
  launchGame,
  noteGame,
  noteVersion,
  noteWhatRan,
  type Run,
  type StartReason,
  takePorts,
  tellStage,
} from '../services/servers/running';
import { runTasksOn } from '../services/servers/tasks';
import { placeLog4jSettings } from '../services/servers/versions';
import { followGameRules, mapServerPropertiesToLevelDat } from '../services/servers/world-settings';

const notFor = (...reasons: readonly StartReason[]) => reasons;

/**
 * From the wish to play to a launched game. Nothing is written into the folder before it is certain that no game runs
 * there. Whatever ends or cancels this leads into the end of the run.
 */
export const startServer: readonly Step<Run>[] = [
  { name: 'folder', run: checkFolder, limitMs: 10_000, onFailure: 'ends' },
  { name: 'empty console', run: ({ serverId }) => clearLogCacheForServer(serverId) },
  // It would hold its port, and write the same world.
  { name: 'left-over game', run: endLeftoverGame, after: ['folder', 'empty console'], onFailure: 'ends' },
  {
    // Of a world that a group hosts in turns. It may bring another port, version or Java along.
    name: 'host claim and newer world',
    run: hostWorld,
    after: ['left-over game'],
    onFailure: 'ends',
    notFor: notFor('creation'),
  },
  {
    name: 'port',
    run: takePorts,
    after: ['left-over game', 'host claim and newer world'],
    limitMs: 10_000,
    onFailure: 'ends',
  },
  { name: 'Java', run: findJava, onFailure: 'ends' },
  { name: 'stage', run: ({ serverId }) => tellStage(serverId, stageOf('startingServer')) },
  {
    name: 'empty log',
    run: ({ record }) => ensureCleanLogs(record.serverPath ?? ''),
    after: ['left-over game'],
    limitMs: 10_000,
  },
  {
    // Some old versions let players take the server over through its log, and silently, where these files are missing.
    name: 'log settings',
    run: ({ record }) => placeLog4jSettings(record.serverPath ?? '', record.jvmArgs ?? []),
    after: ['left-over game'],
    onFailure: 'ends',
  },
  {
    name: 'control service',
    run: async (run) => {
      const { serverPath = '', javaPath = 'java' } = run.record;
      run.service = await spawnMcServerForDir(serverPath, javaPath);
    },
    after: ['folder', 'Java'],
    onFailure: 'ends',
    cancel: 'after',
  },
  { name: 'Floodgate beside Geyser', run: addFloodgate },
  {
    name: 'folder in line with the record',
    run: bringFolderInLine,
    after: ['port', 'control service', 'Floodgate beside Geyser'],
    onFailure: 'tells',
    // A server that comes back by itself runs on the same files as before.
    notFor: notFor('crash'),
  },
  {
    name: 'library of the loader',
    run: ({ serverId }) => listLoaderApi(serverId),
    after: ['folder in line with the record'],
    limitMs: 10_000,
    notFor: notFor('creation', 'crash'), // a new server is not in the list yet
  },
  {
    name: 'Geyser',
    run: placeGeyser,
    // Its configuration is there by now, and names the port of the server.
    after: ['port', 'folder in line with the record'],
    limitMs: 10_000,
    onFailure: 'tells',
    notFor: notFor('crash'),
  },
  {
    name: 'voice chat',
    run: placeVoiceChat,
    after: ['port', 'folder in line with the record'],
    limitMs: 10_000,
    onFailure: 'tells',
    notFor: notFor('crash'),
  },
  {
    name: 'public address of a Bedrock server',
    run: ({ record }, signal) => placePublicAddress(record, signal),
    after: ['port', 'folder in line with the record'],
    limitMs: 10_000,
  },
  {
    name: 'ports of a copy',
    // From now on it has its own, and keeps them.
    run: ({ serverId, record }) =>
      record.isFreshCopy && updateServerInList(serverId, { isFreshCopy: undefined }),
    after: ['port', 'Geyser', 'voice chat'],
    limitMs: 10_000,
  },
  { name: 'mods complete', run: checkMods, after: ['folder in line with the record'], onFailure: 'ends' },
  {
    name: 'level.dat',
    run: ({ record }, signal) => mapServerPropertiesToLevelDat(record, signal),
    // After the last one that writes properties, and before the game opens the world.
    after: ['left-over game', 'folder in line with the record'],
    limitMs: 10_000,
    onFailure: 'tells',
  },
  {
    name: 'what others are told of the game',
    run: noteGame,
    after: ['port', 'folder in line with the record', 'library of the loader'],
    limitMs: 10_000,
  },
  {
    name: 'game',
    run: launchGame,
    after: ['port', 'Java', 'empty log', 'log settings', 'control service', 'mods complete', 'level.dat'],
    onFailure: 'ends',
  },
];

/** What begins when a server is ready for players. None of it can fail the start. */
export const serverIsOnline: readonly Step<Run>[] = [
  {
    name: 'times',
    run: ({ serverId }) => {
      const now = Date.now();
      return updateServerInList(serverId, { lastActive: now, lastStartedAt: now });
    },
  },
  { name: 'game version', run: noteVersion, limitMs: 2000 },
  { name: 'what ran', run: noteWhatRan, after: ['game version'] },
  {
    name: 'game rules',
    run: ({ record, signal }) => followGameRules(record, signal),
    after: ['game version'],
    waited: 'no',
  },
  {
    name: 'analytics',
    run: async ({ serverId, record }) =>
      analyticsService.track('server_start_succeeded', {
        serverId,
        ...(await buildServerContentProps(record)),
      }),
    waited: 'no',
  },
  {
    // Before this they would lead to whatever listens there.
    name: 'tunnels on',
    run: async ({ serverId, record }, signal) => {
      const open = (await hostsForOthers(record)) ? openHostTunnels : openTunnels;
      const notice = await open(serverId, signal);
      if (!notice) return;
      if ('failure' in notice) warnInConsole(serverId, notice.failure);
      else addLogLineToCache(serverId, wordStage(notice), notice);
    },
    waited: 'no',
    notFor: notFor('creation'),
  },
  {
    // Only a running game can let anybody in.
    name: "friends' access",
    run: ({ record }) => handleTunnelExposure(record, serverPortOf(record)),
    waited: 'no',
  },
  { name: 'shown online', run: showServers, waited: 'no' },
  {
    name: 'reachability',
    run: ({ serverId, signal }) => startPublicStatusPollingForServer(serverId, signal),
    after: ['tunnels on'],
  },
  {
    name: 'performance',
    run: (run) => {
      const { service, serverId } = run;
      if (!service) return;
      run.onEnd(
        relayPerformanceWs(service, serverId, (point) => broadcastPerformanceUpdate(serverId, point)),
      );
    },
  },
  {
    name: 'resource pack',
    run: ({ serverId }) => reconcileResourcePack(serverId),
    waited: 'no',
    notFor: notFor('creation'),
  },
  { name: 'regular uploads', run: keepUploading, waited: 'no' },
  { name: 'missed backup', run: keepBackingUp, waited: 'no' },
  { name: 'greeting', run: greet },
  {
    name: '"on start" tasks',
    run: ({ serverId }, signal) => runTasksOn(serverId, 'on_start', signal),
    after: ['greeting'],
    waited: 'no',
    notFor: notFor('creation'),
  },
];
