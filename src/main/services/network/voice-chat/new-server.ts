import { errorOf, FailureError } from '#node/failure';
import { hasVoiceChat } from '#shared/rules/voice-chat';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { getCompanionPort } from '../../servers/running';
import { createAndPollForTunnelDetails, deleteTunnel, tunnelsSnapshot } from '../tunnels';
import { DEFAULT_VOICE_PORT, voiceLinkOf } from './configure';

/**
 * Creates a tunnel for the voice chat of a new server. Does nothing if the server has no tunnels, because
 * the user then wants none. The address takes effect at the next start.
 */
export async function provideVoiceTunnel(
  serverId: string,
  { region, signal }: { readonly region?: string; readonly signal?: AbortSignal } = {},
): Promise<void> {
  const server = await getServerRecord(serverId);
  if (!server?.tunnels?.length || !hasVoiceChat(server) || voiceLinkOf(server)) return;
  const { udpAlloc } = tunnelsSnapshot().meta;
  if (udpAlloc && udpAlloc.claimed >= udpAlloc.allowed) {
    throw new FailureError('voiceChatWithoutTunnel', {
      server: server.name,
      allowed: String(udpAlloc.allowed),
    });
  }
  const created = await createAndPollForTunnelDetails({
    tunnelType: 'mc-simple-voice-chat',
    localPort: getCompanionPort('voiceChat', serverId) ?? DEFAULT_VOICE_PORT,
    serverName: server.name,
    region,
    signal,
  });
  if (!created.success) throw created.failure ? errorOf(created.failure) : new Error(created.message);
  const { tunnelId } = created.data;
  await updateServerInList(serverId, ({ tunnels = [] }) => ({
    tunnels: [...tunnels, { tunnelId, mainVoiceChat: true }],
  })).catch(async (error) => {
    await deleteTunnel(tunnelId); // the account can have only a few tunnels
    throw error;
  });
}
