import type { Step } from '#node/steps';
import { killJavaProcessesForDir, stopMcServerForDir } from '../control-service';
import { updateServerInList } from '../list';
import { activeProcesses, clearOnlinePlayersForServer } from '../live';
import { releaseListenPort } from './listen-port';
import type { Run } from './run';

/** From the end of the game until nothing is left of its run. The next run waits for all of it. */
export function endSteps(run: Run): readonly Step[] {
  const { serverId, server } = run;
  const { serverPath } = server ?? {};
  const now = Date.now();
  return [
    { name: 'relays', run: () => run.closeRelays() },
    { name: 'mark of a running server', run: () => activeProcesses.delete(serverId) },
    {
      name: 'control service',
      // After a crash it stays a while: it still knows what happened.
      run: () => serverPath && run.isStopWanted && stopMcServerForDir(serverPath),
    },
    { name: 'Java below a script', run: () => serverPath && killJavaProcessesForDir(serverPath) },
    {
      name: 'record',
      run: () =>
        run.launchedAt !== undefined &&
        updateServerInList(serverId, { lastActive: now, lastStoppedAt: now, pid: undefined }),
    },
    { name: 'players', run: () => clearOnlinePlayersForServer(serverId) },
    { name: 'port', run: () => releaseListenPort(serverId) },
  ];
}
