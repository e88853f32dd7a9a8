import { useMemo } from 'react';
import { isBedrockServer, isGeyserOn } from '#shared/rules/crossplay';
import { NETHERNET_PORT } from '#shared/rules/tunnel-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { useLiveStatus } from '../../../hooks/server-hooks';
import { useHostTexts } from '../../../locales/useHostTexts';
import { useLanIPv4Store } from '../../../stores/useLanIPv4Store';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { type PublicAddress, publicAddressOf, tunnelHasPublicAddress } from '../links/tunnel-address';
import { isRunning } from '../links/tunnel-use';

/** A public address of a server. */
interface JoinAddress extends PublicAddress {
  readonly label: 'Java' | 'Bedrock';
  readonly tunnelId: string;
}

type Server = Pick<ServerRecord, 'id' | 'serverType' | 'tunnels'>;

type MainFlag = 'mainJava' | 'mainBedrock';

const mainTunnelOf = (server: Server, tunnels: readonly TunnelInfo[], flag: MainFlag) => {
  const link = server.tunnels?.find((each) => each[flag] === true);
  return tunnels.find(({ tunnelId }) => tunnelId === link?.tunnelId);
};

/** Whether another running server currently uses this tunnel. */
const isTaken = (server: Server, { openFor }: TunnelInfo): boolean =>
  openFor !== undefined && openFor !== server.id;

/** The id of the running server that uses a main tunnel of this one. */
export const serverUsingTunnels = (server: Server, tunnels: readonly TunnelInfo[]): string | undefined =>
  (['mainJava', 'mainBedrock'] as const)
    .map((flag) => mainTunnelOf(server, tunnels, flag))
    .find((tunnel) => tunnel && isTaken(server, tunnel))?.openFor;

/**
 * The public addresses of a server, the Java one first. Tunnels that are still being created have none, and
 * tunnels used by another running server are left out.
 */
export function publicJoinAddresses(server: Server, tunnels: readonly TunnelInfo[]): readonly JoinAddress[] {
  const mainTunnel = (flag: MainFlag) => {
    const tunnel = mainTunnelOf(server, tunnels, flag);
    return tunnel && !isTaken(server, tunnel) ? tunnel : undefined;
  };
  const entryOf = (label: JoinAddress['label'], tunnel: TunnelInfo | undefined): readonly JoinAddress[] => {
    const address = tunnel && publicAddressOf(tunnel);
    return address ? [{ label, tunnelId: tunnel.tunnelId, ...address }] : [];
  };
  const bedrock = mainTunnel('mainBedrock');
  // Geyser needs the domain of its tunnel; a Bedrock server can also be joined through a plain port.
  const isJoinable = bedrock?.tunnelType === 'nethernet' ? Boolean(bedrock.domain) : isBedrockServer(server);
  return [
    ...entryOf('Java', mainTunnel('mainJava')),
    ...entryOf('Bedrock', isJoinable ? bedrock : undefined),
  ];
}

/** The editions whose tunnel is still being created by the service. */
export const awaitedJoinAddresses = (
  server: Server,
  tunnels: readonly TunnelInfo[],
): readonly JoinAddress['label'][] =>
  (['Java', 'Bedrock'] as const).filter((label) => {
    const tunnel = mainTunnelOf(server, tunnels, `main${label}`);
    return tunnel && !isTaken(server, tunnel) && !tunnelHasPublicAddress(tunnel);
  });

export function usePublicJoinAddresses(server: Server): readonly JoinAddress[] {
  const tunnels = useTunnelsStore((state) => state.tunnels);
  return useMemo(() => publicJoinAddresses(server, tunnels), [server, tunnels]);
}

/** Why players outside cannot join a running server: another one uses its tunnel. */
export function useTakenTunnel(server: Server): string | undefined {
  const { failureText } = useHostTexts();
  const isUp = useLiveStatus(server.id, ({ status }) => isRunning(status));
  const otherServerId = useTunnelsStore(({ tunnels }) => serverUsingTunnels(server, tunnels));
  const name = useServerListStore(({ servers }) => servers.find(({ id }) => id === otherServerId)?.name);
  return isUp && name ? failureText({ code: 'tunnelBelongsToRunning', values: { server: name } }) : undefined;
}

/**
 * Why players outside cannot join a running server: this computer has no connection to the tunnel service.
 */
export function useTunnelOutage(server: Server): string | undefined {
  const { failureText } = useHostTexts();
  const isUp = useLiveStatus(server.id, ({ status }) => isRunning(status));
  const hasTunnel = usePublicJoinAddresses(server).length > 0;
  const failure = useTunnelsStore(({ meta }) => meta.agentFailure);
  return isUp && hasTunnel && failure ? failureText(failure) : undefined;
}

type CrossplayServer = Server & Pick<ServerRecord, 'bedrockPort' | 'required_mods' | 'selectedPlugins'>;

/**
 * The local address of Geyser, which has its own port. Undefined with a Bedrock tunnel, because Geyser then
 * accepts only connections through the tunnel.
 */
export function bedrockLanAddress(
  server: CrossplayServer,
  publicOnes: readonly JoinAddress[],
  ip: string | null | undefined,
): PublicAddress | undefined {
  if (!ip || isBedrockServer(server) || !isGeyserOn(server)) return undefined;
  if (publicOnes.some(({ label }) => label === 'Bedrock')) return undefined;
  return { host: ip, port: server.bedrockPort ?? NETHERNET_PORT };
}

export function useBedrockLanAddress(server: CrossplayServer): PublicAddress | undefined {
  const ip = useLanIPv4Store(({ address }) => address);
  const waitsAtFormerTunnel = useLiveStatus(
    server.id,
    ({ outside }) => outside?.code === 'bedrockTunnelGone',
  );
  return bedrockLanAddress(server, usePublicJoinAddresses(server), waitsAtFormerTunnel ? null : ip);
}
