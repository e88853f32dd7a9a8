/*
 * Collects a server's measurements while it is online, merging live points and the host's history
 * into one state. Another server, range or online status ends the subscription and starts again
 * from nothing.
 */
import { useEffect, useState } from 'react';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../../../lib/host';
import {
  NOTHING_MEASURED,
  type Performance,
  TIME_SCALES,
  type TimeScale,
  withHistory,
  withPoint,
} from './samples';

/** The host's earlier measurements of a server; empty after a failure. */
async function requestServerHistory(
  serverId: string,
  scale: TimeScale,
): Promise<readonly PerformancePoint[]> {
  try {
    const { history } = TIME_SCALES[scale];
    const answer = await host().ipc.invoke(IPC_CHANNELS.REQUEST_SERVER_HISTORY, serverId, history);
    return answer.success ? answer.data : [];
  } catch {
    return [];
  }
}

/** Receives every new measurement. The returned function ends the subscription. */
function monitorServerPerformance(serverId: string, onPoint: (point: PerformancePoint) => void): () => void {
  const { ipc } = host();
  const end = ipc.on(IPC_CHANNELS.SERVER_PERFORMANCE_UPDATE, (point) => {
    // The channel is not specific to one server, so measurements of others are dropped here.
    if (point?.serverId === serverId) onPoint(point);
  });
  ipc.invoke(IPC_CHANNELS.MONITOR_SERVER_PERFORMANCE, serverId).catch(() => {});
  return () => {
    end();
    ipc.invoke(IPC_CHANNELS.STOP_MONITOR_SERVER_PERFORMANCE, serverId).catch(() => {});
  };
}

/** The measurements of a server while it is online. */
export function useServerPerformance(serverId: string, scale: TimeScale, isOnline: boolean): Performance {
  const [measured, setMeasured] = useState(NOTHING_MEASURED);
  useEffect(() => {
    if (!isOnline) return;
    // The history request cannot be cancelled; this flag discards an answer that arrives after the
    // cleanup, which would otherwise mix an old range into the new state.
    let isWanted = true;
    // Subscribing comes before the history request, so points that arrive during the wait are kept
    // and withHistory puts the earlier ones before them.
    const end = monitorServerPerformance(serverId, (point) =>
      setMeasured((before) => withPoint(before, point, scale)),
    );
    void requestServerHistory(serverId, scale).then((history) => {
      if (isWanted) setMeasured((before) => withHistory(before, history, scale));
    });
    return () => {
      isWanted = false;
      end();
      setMeasured(NOTHING_MEASURED);
    };
  }, [serverId, scale, isOnline]);
  return measured;
}
