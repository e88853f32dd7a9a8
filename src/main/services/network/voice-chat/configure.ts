import type { StoredServer } from '#shared/types/server-record';
import { askService } from '../../servers/control-service';
import { claimCompanionPort, type Run } from '../../servers/running';
import { companionTunnelOf, setCompanion, voiceAddressOf } from '../tunnels';

export const voiceLinkOf = ({ tunnels = [] }: StoredServer) =>
  tunnels.find(({ mainVoiceChat }) => mainVoiceChat);

/**
 * Sets a free port for the voice chat of a server that is about to start, and the tunnel's address for its
 * players. The tunnel is pointed at that port when it opens.
 */
export async function configureVoiceChat({ service, serverId, record, notes }: Run): Promise<void> {
  setCompanion(serverId, 'mainVoiceChat', undefined);
  if (!service) return;
  const tunnel = companionTunnelOf(record, 'mainVoiceChat');
  const address = voiceAddressOf(tunnel);
  const current = address ?? (await askService(service, 'GET /voice-chat'));
  const currentPort = current.port;
  if (!currentPort) return;
  const port = await claimCompanionPort('voiceChat', record, currentPort);
  // While the tunnel's address is unknown, the stored one may be right, so it is kept.
  const voiceHost = tunnel === null ? null : address?.voiceHost;
  await askService(service, 'PUT /voice-chat', { body: { port, voiceHost } });
  const access = tunnel === null ? null : (current.voiceHost ?? null);
  setCompanion(serverId, 'mainVoiceChat', { port, access });
  if (port !== currentPort && tunnel === null && !record.isFreshCopy) {
    notes.push({ code: 'voiceChatPortMoved', values: { server: record.name, taken: currentPort, port } });
  }
}
