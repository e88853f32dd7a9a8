import type { Step } from '#node/steps';
import { cleanupTunnelExposure } from '../services/network/exposure';
import { closeTunnels } from '../services/network/tunnels';
import { showServers } from '../services/online/server-rows';
import { leaveWorld } from '../services/online/shared-worlds';
import { killJavaProcessesForDir, stopMcServerForDir } from '../services/servers/control-service';
import { classifyServerError } from '../services/servers/creation';
import { isBackupUnderWay, updateServerInList } from '../services/servers/list';
import {
  activeProcesses,
  clearOnlinePlayersForServer,
  forgetRunningGame,
  getLogCacheForServer,
  noteServerEnd,
} from '../services/servers/live';
import { blameJava, endOf, type Run } from '../services/servers/running';
import { runTasksOn } from '../services/servers/tasks';

/** What happens while players are still there. */
export const beforeServerStops: readonly Step<Run>[] = [
  {
    name: '"on stop" tasks',
    run: ({ serverId }, signal) => runTasksOn(serverId, 'on_stop', signal),
    limitMs: 5 * 60_000,
  },
];

/**
 * From the end of the game until nothing is left of its run on this computer. The next run waits for that. What others
 * are told, and may answer late, is not waited for.
 */
export const stopServer: readonly Step<Run>[] = [
  { name: 'streams', run: (run) => run.closeStreams() },
  { name: 'tunnels off', run: ({ serverId }) => closeTunnels(serverId), waited: 'no' },
  {
    name: "friends' access off",
    run: ({ serverId }) => cleanupTunnelExposure(serverId),
    waited: 'no',
  },
  { name: 'shown offline', run: showServers, waited: 'no' },
  { name: 'mark of a running server', run: ({ serverId }) => activeProcesses.delete(serverId) },
  { name: 'what the game was started with', run: ({ serverId }) => forgetRunningGame(serverId) },
  {
    name: 'control service',
    // After a crash it stays a while: it still knows what happened. One that makes a backup ends by itself afterwards.
    run: ({ server, isStopWanted }) =>
      isStopWanted &&
      server?.serverPath &&
      !isBackupUnderWay(server.id) &&
      stopMcServerForDir(server.serverPath),
    after: ['streams'],
    limitMs: 10_000,
  },
  {
    name: 'Java below a script',
    run: ({ server }) => server?.serverPath && killJavaProcessesForDir(server.serverPath),
    after: ['control service'],
    limitMs: 10_000,
  },
  {
    name: 'record',
    run: ({ serverId, isLaunched }) => {
      const now = Date.now();
      return (
        isLaunched && updateServerInList(serverId, { lastActive: now, lastStoppedAt: now, pid: undefined })
      );
    },
    limitMs: 10_000,
  },
  { name: 'players', run: ({ serverId }) => clearOnlinePlayersForServer(serverId) },
  // Begins when a server that comes back at once would have done so.
  { name: 'last upload and claim back', run: leaveWorld, after: ['control service', 'Java below a script'] },
  {
    name: 'Java that does not fit',
    run: (run) => {
      const lines = getLogCacheForServer(run.serverId);
      const isLikely = classifyServerError(lines, '').categories.includes('java_version_mismatch');
      return run.isLaunched && !run.wasOnline && run.failure && isLikely && blameJava(run);
    },
    limitMs: 10_000,
  },
  { name: 'why it ended', run: (run) => run.server && noteServerEnd(run.serverId, endOf(run)) },
];
