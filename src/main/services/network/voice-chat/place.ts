import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { askService } from '../../servers/control-service';
import { claimPortBeside, type Run } from '../../servers/running';
import { getTunnelInfo, isTunnelOfOriginal, notePortBeside } from '../tunnels';

export const USUAL_VOICE_PORT = TUNNEL_KINDS['mc-simple-voice-chat'].usualPort;

export const voiceLinkOf = ({ tunnels = [] }: StoredServer) =>
  tunnels.find(({ mainVoiceChat }) => mainVoiceChat);

/** Where players find the voice chat behind a tunnel; nothing while the tunnel has no address. */
export function voiceAddressOf(tunnel: TunnelInfo | undefined) {
  const { ipv4, portStart } = tunnel ?? {};
  return ipv4 && portStart ? { port: portStart, voiceHost: `${ipv4}:${portStart}` } : undefined;
}

/**
 * Has the voice chat of a server that is about to start listen on a free port, and its players look for it at its
 * tunnel. The tunnel is pointed at that port when it opens.
 */
export async function placeVoiceChat({ service, serverId, record, notes }: Run): Promise<void> {
  if (!service) return;
  const linked = voiceLinkOf(record);
  const link = linked && !isTunnelOfOriginal(record, linked.tunnelId) ? linked : undefined;
  const address = voiceAddressOf(getTunnelInfo(link?.tunnelId));
  const wanted = address?.port ?? (await askService(service, 'GET /voice-chat')).port;
  if (!wanted) return;
  const port = await claimPortBeside('voiceChat', record, wanted);
  notePortBeside(serverId, 'mainVoiceChat', port);
  // While nobody knows the address of its tunnel, the one that is set may be right.
  const voiceHost = address?.voiceHost ?? (link ? undefined : null);
  await askService(service, 'PUT /voice-chat', { body: { port, voiceHost } });
  if (port !== wanted && !link && !record.isFreshCopy) {
    notes.push({ code: 'voiceChatPortMoved', values: { server: record.name, taken: wanted, port } });
  }
}
