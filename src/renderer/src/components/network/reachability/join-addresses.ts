import { useMemo } from 'react';
import { isBedrockServer, isGeyserServer } from '#shared/rules/crossplay';
import { NETHERNET_PORT } from '#shared/rules/tunnel-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { useLanIPv4Store } from '../../../stores/useLanIPv4Store';
import { useTunnelsStore } from '../../../stores/useTunnelsStore';
import { type PublicAddress, publicAddressOf } from '../links/tunnel-address';

/** An address by which players from everywhere join. */
export interface JoinAddress extends PublicAddress {
  readonly label: 'Java' | 'Bedrock';
  readonly tunnelId: string;
}

type Server = Pick<ServerRecord, 'id' | 'serverType' | 'tunnels'>;

/** Those of the server's main tunnels, Java players first. A tunnel that is still being made has none yet. */
export function publicJoinAddresses(server: Server, tunnels: readonly TunnelInfo[]): readonly JoinAddress[] {
  const mainTunnel = (flag: 'mainJava' | 'mainBedrock') => {
    const link = server.tunnels?.find((each) => each[flag] === true);
    return tunnels.find(({ tunnelId }) => tunnelId === link?.tunnelId);
  };
  const entryOf = (label: JoinAddress['label'], tunnel: TunnelInfo | undefined): readonly JoinAddress[] => {
    const address = tunnel && publicAddressOf(tunnel);
    return address ? [{ label, tunnelId: tunnel.tunnelId, ...address }] : [];
  };
  const bedrock = mainTunnel('mainBedrock');
  // Geyser is found through its mediator alone, which has a name; a Bedrock server through a plain port as well.
  const isWayIn = bedrock?.tunnelType === 'nethernet' ? Boolean(bedrock.domain) : isBedrockServer(server);
  return [...entryOf('Java', mainTunnel('mainJava')), ...entryOf('Bedrock', isWayIn ? bedrock : undefined)];
}

export function usePublicJoinAddresses(server: Server): readonly JoinAddress[] {
  const tunnels = useTunnelsStore((state) => state.tunnels);
  return useMemo(() => publicJoinAddresses(server, tunnels), [server, tunnels]);
}

type CrossplayServer = Server & Pick<ServerRecord, 'bedrockPort' | 'required_mods' | 'selectedPlugins'>;

/**
 * Where Bedrock players in the same network find Geyser, which has a port of its own. Behind a tunnel of theirs it answers
 * there alone.
 */
export function bedrockLanAddress(
  server: CrossplayServer,
  publicOnes: readonly JoinAddress[],
  ip: string | null | undefined,
): PublicAddress | undefined {
  if (!ip || !isGeyserServer(server) || publicOnes.some(({ label }) => label === 'Bedrock')) return undefined;
  return { host: ip, port: server.bedrockPort ?? NETHERNET_PORT };
}

export function useBedrockLanAddress(server: CrossplayServer): PublicAddress | undefined {
  const ip = useLanIPv4Store(({ address }) => address);
  return bedrockLanAddress(server, usePublicJoinAddresses(server), ip);
}
