import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { StoredServer } from '#shared/types/server-record';
import { askService } from '../../servers/control-service';
import { claimCompanionPort, type Run } from '../../servers/running';
import { getTunnelInfo, isTunnelOfOriginal, setCompanion, voiceAddressOf } from '../tunnels';

export const DEFAULT_VOICE_PORT = TUNNEL_KINDS['mc-simple-voice-chat'].usualPort;

export const voiceLinkOf = ({ tunnels = [] }: StoredServer) =>
  tunnels.find(({ mainVoiceChat }) => mainVoiceChat);

/**
 * Sets a free port for the voice chat of a server that is about to start, and the tunnel's address for its
 * players. The tunnel is pointed at that port when it opens.
 */
export async function configureVoiceChat({ service, serverId, record, notes }: Run): Promise<void> {
  if (!service) return;
  const linked = voiceLinkOf(record);
  const link = linked && !isTunnelOfOriginal(record, linked.tunnelId) ? linked : undefined;
  const address = voiceAddressOf(getTunnelInfo(link?.tunnelId));
  const wanted = address?.port ?? (await askService(service, 'GET /voice-chat')).port;
  if (!wanted) return;
  const port = await claimCompanionPort('voiceChat', record, wanted);
  // While the tunnel's address is unknown, the stored one may be right, so it is kept.
  const voiceHost = address?.voiceHost ?? (link ? undefined : null);
  setCompanion(serverId, 'mainVoiceChat', { port, access: voiceHost });
  await askService(service, 'PUT /voice-chat', { body: { port, voiceHost } });
  if (port !== wanted && !link && !record.isFreshCopy) {
    notes.push({ code: 'voiceChatPortMoved', values: { server: record.name, taken: wanted, port } });
  }
}
