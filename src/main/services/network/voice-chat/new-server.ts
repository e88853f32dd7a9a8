import { errorOf, FailureError } from '#node/failure';
import { hasVoiceChat } from '#shared/rules/voice-chat';
import { getServerRecord, updateServerInList } from '../../servers/list';
import { portBeside } from '../../servers/running';
import { createAndPollForTunnelDetails, deleteTunnel, tunnelsSnapshot } from '../tunnels';
import { USUAL_VOICE_PORT, voiceLinkOf } from './place';

/**
 * Gives the voice chat of a new server a tunnel beside those that let players in. Without any, the user wants none. Its
 * address takes effect with the next start.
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
    localPort: portBeside('voiceChat', serverId) ?? USUAL_VOICE_PORT,
    serverName: server.name,
    region,
    signal,
  });
  if (!created.success) throw created.failure ? errorOf(created.failure) : new Error(created.message);
  const { tunnelId } = created.data;
  await updateServerInList(serverId, ({ tunnels = [] }) => ({
    tunnels: [...tunnels, { tunnelId, mainVoiceChat: true }],
  })).catch(async (error) => {
    await deleteTunnel(tunnelId); // the account has few of them
    throw error;
  });
}
