/*
 * Finds the location through which a server's players connect, and keeps the latencies of running
 * servers measured. Changes in the status, server and tunnel stores trigger a pass over the
 * servers, which hands each chosen location to runTargetTest. Nothing is measured at the moment of
 * subscribing, only on later changes.
 */
import { isBedrockServer } from '#shared/rules/crossplay';
import { getTunnelPingTargetId, type PingTargetId } from '#shared/rules/playit-ping';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo, TunnelType } from '#shared/types/tunnels';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { isRunning } from '../links/tunnel-use';
import { runTargetTest } from './usePlayitPingStore';

/**
 * These types matter only when no link is marked as the main one. 'raw-tcp-udp' suits both
 * editions.
 */
const JOINABLE_TYPES = {
  java: ['minecraft-java', 'raw-tcp', 'raw-tcp-udp'],
  bedrock: ['nethernet', 'minecraft-bedrock', 'raw-tcp-udp'],
} as const satisfies Record<string, readonly TunnelType[]>;

/** The location that players connect through: that of the main tunnel, or else of the first suitable one. */
export function getServerPingTargetId(
  server: Pick<ServerRecord, 'id' | 'serverType' | 'tunnels'>,
  tunnels: readonly TunnelInfo[],
): PingTargetId {
  const isBedrock = isBedrockServer(server);
  // A link whose tunnel is not in the list stays, with an undefined tunnel, so that a main link is
  // still recognised before the tunnels are known.
  const linked = (server.tunnels ?? []).map((link) => ({
    isMain: (isBedrock ? link.mainBedrock : link.mainJava) === true,
    tunnel: tunnels.find(({ tunnelId }) => tunnelId === link.tunnelId),
  }));
  const joinableTypes: readonly (TunnelType | undefined)[] = JOINABLE_TYPES[isBedrock ? 'bedrock' : 'java'];
  // The main link wins even without a known tunnel; the region is then undefined.
  const entry =
    linked.find(({ isMain }) => isMain) ??
    linked.find(({ tunnel }) => tunnel && joinableTypes.includes(tunnel.tunnelType));
  return getTunnelPingTargetId(entry?.tunnel?.region);
}

/**
 * Measures the latency of each running server when it starts or its tunnel changes, so that it is known when
 * needed.
 */
export function followRunningServers(): () => void {
  // Several servers may share a location. The repeated calls cost nothing, because runTargetTest
  // skips one that is being measured or is fresh.
  const measure = (isSelected = (_serverId: string) => true) => {
    const { statuses } = useServerStatusStore.getState();
    for (const server of useServerListStore.getState().servers) {
      if (!isRunning(statuses.get(server.id)?.status) || !isSelected(server.id)) continue;
      void runTargetTest(getServerPingTargetId(server, useTunnelsStore.getState().tunnels));
    }
  };
  // The status listener looks at the previous statuses and so selects only servers that were not
  // running before. The other two measure all running servers, but only when their own array was
  // replaced.
  const ends = [
    useServerStatusStore.subscribe((_, { statuses }) =>
      measure((id) => !isRunning(statuses.get(id)?.status)),
    ),
    useServerListStore.subscribe((now, before) => now.servers !== before.servers && measure()),
    useTunnelsStore.subscribe((now, before) => now.tunnels !== before.tunnels && measure()),
  ];
  // The caller must run this to stop following; measurements already under way still finish.
  return () => {
    for (const end of ends) end();
  };
}
