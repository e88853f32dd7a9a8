import type { Step } from '#node/steps';
import { cleanupTunnelExposure } from '../services/network/exposure';
import { closeTunnels } from '../services/network/tunnels';
import { publishServers } from '../services/online/server-rows';
import { startLastUpload } from '../services/online/shared-worlds';
import { killJavaProcessesForDir, stopMcServerForDir } from '../services/servers/control-service';
import { classifyServerError, findNeededJava } from '../services/servers/creation';
import { isBackupUnderWay, updateServerInList } from '../services/servers/list';
import {
  activeProcesses,
  forgetRunningGame,
  getLogCacheForServer,
  saveServerEnd,
} from '../services/servers/live';
import { detectIncompatibleJava, type Run, runOutcome } from '../services/servers/running';
import { runTasksOn } from '../services/servers/tasks';

/** Steps that run before the game is stopped. */
export const beforeServerStops: readonly Step<Run>[] = [
  {
    name: 'run "on stop" tasks',
    run: ({ serverId }, signal) => runTasksOn(serverId, 'on_stop', signal),
    limitMs: 5 * 60_000,
  },
];

/**
 * The steps that clean up after a game has ended. The next run waits for them, except for requests to other services,
 * which may answer late.
 */
export const stopServer: readonly Step<Run>[] = [
  { name: 'close streams', run: (run) => run.closeStreams() },
  { name: 'close tunnels', run: ({ serverId }) => closeTunnels(serverId), mode: 'background' },
  {
    name: 'close friend access',
    run: ({ serverId }) => cleanupTunnelExposure(serverId),
    mode: 'background',
  },
  { name: 'publish offline state', run: publishServers, mode: 'background' },
  { name: 'clear running mark', run: ({ serverId }) => activeProcesses.delete(serverId) },
  { name: 'forget running game', run: ({ serverId }) => forgetRunningGame(serverId) },
  {
    name: 'stop control service',
    // After a crash the service stays available for its logs. A service that is making a backup ends by itself.
    run: ({ server, isStopWanted }) =>
      isStopWanted &&
      server?.serverPath &&
      !isBackupUnderWay(server.id) &&
      stopMcServerForDir(server.serverPath),
    after: ['close streams'],
    limitMs: 10_000,
  },
  {
    name: 'end Java started by script',
    run: ({ server }) => server?.serverPath && killJavaProcessesForDir(server.serverPath),
    after: ['stop control service'],
    limitMs: 10_000,
  },
  {
    name: 'save stop time',
    run: ({ serverId, isLaunched }) => {
      const now = Date.now();
      return (
        isLaunched && updateServerInList(serverId, { lastActive: now, lastStoppedAt: now, pid: undefined })
      );
    },
    limitMs: 10_000,
  },
  // Runs late, so that a restart can keep the claim.
  {
    name: 'upload world and release claim',
    run: startLastUpload,
    after: ['stop control service', 'end Java started by script'],
  },
  {
    name: 'detect incompatible Java',
    run: (run) => {
      const lines = getLogCacheForServer(run.serverId);
      const isLikely = classifyServerError(lines, '').categories.includes('java_version_mismatch');
      if (!run.isLaunched || run.wasOnline || !run.failure || !isLikely) return undefined;
      return detectIncompatibleJava(run, findNeededJava(lines));
    },
    limitMs: 10_000,
  },
  { name: 'save end reason', run: (run) => run.server && saveServerEnd(run.serverId, runOutcome(run)) },
];
