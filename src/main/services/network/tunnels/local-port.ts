import { FailureError } from '#node/failure';
import { isGeyserServer } from '#shared/rules/crossplay';
import { portProperties } from '#shared/rules/listen-ports';
import { hasVoiceChat } from '#shared/rules/voice-chat';
import type { ServerTunnelLink, StoredServer } from '#shared/types/server-record';
import type { TunnelType } from '#shared/types/tunnels';
import { getServerListSnapshot } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { getCachedServerProperties, updateServerProperties } from '../../servers/properties';
import { getTunnelHolder, getTunnelInfo } from './cache';
import { checkPort, updateTunnelPort } from './changes';
import { leadsToGame } from './server-tunnels';

const isForCompanion = (server: StoredServer, { mainBedrock, mainVoiceChat }: ServerTunnelLink): boolean =>
  mainVoiceChat === true ? hasVoiceChat(server) : mainBedrock === true && isGeyserServer(server);

/**
 * Changes the port on this computer that a tunnel leads to. A server's tunnels follow its port, so the server gets the
 * new one as well. While it runs, both keep the old port, and this returns the id of the server to restart.
 */
export async function changeLocalPort(
  tunnelId: string,
  port: number,
  tunnelType?: TunnelType,
  enable?: boolean,
): Promise<{ readonly serverToRestart?: string }> {
  checkPort(port);
  const servers = getServerListSnapshot();
  const linkIn = ({ tunnels = [] }: StoredServer) => tunnels.find((link) => link.tunnelId === tunnelId);
  // Copies of a server have the same tunnel.
  const server = servers.find(({ id }) => id === getTunnelHolder(tunnelId)) ?? servers.find(linkIn);
  const link = server && linkIn(server);
  if (link && isForCompanion(server, link)) throw new FailureError('tunnelPortIsAutomatic');
  if (link && leadsToGame(server, link, getTunnelInfo(tunnelId)?.tunnelType ?? tunnelType)) {
    const { id, serverPath = '', serverType } = server;
    const properties = portProperties(serverType, port, getCachedServerProperties(id));
    await updateServerProperties({ id, serverPath, serverType }, properties);
    if ((getCachedServerStatus(id)?.status ?? 'offline') !== 'offline') return { serverToRestart: id };
  }
  await updateTunnelPort(tunnelId, port, tunnelType, enable);
  return {};
}
