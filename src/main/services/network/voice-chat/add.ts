import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { tellsPlayersOfVoiceChat } from '#shared/rules/voice-chat';
import { installFromModrinth } from '../../content/installed';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { checkFolderTakesChanges, findServer } from '../../servers/list';
import { fetchAgentData, getTunnelInfo } from '../tunnels';
import { voiceAddressOf, voiceLinkOf } from './place';

/** The plugin of a Paper server is of no use to players without the mod. Where the server runs the mod, they know. */
export async function tellPlayersOfVoiceChat(serverId: string): Promise<void> {
  const server = await findServer(serverId);
  const { serverType, version: gameVersion } = server;
  if (serverType !== 'paper' || !gameVersion || tellsPlayersOfVoiceChat(server)) return;
  const mod = { 'simple-voice-chat': 'Simple Voice Chat' };
  await installFromModrinth(serverId, mod, { gameVersion, loader: 'fabric' }, 'client');
}

const LOOKS = 24;
const PAUSE_MS = 500;

/** A new tunnel gets its address after a while. */
async function waitForAddress(tunnelId: string) {
  for (let look = 1; ; look++) {
    const address = voiceAddressOf(getTunnelInfo(tunnelId));
    if (address) return address;
    if (look === LOOKS) throw new FailureError('voiceChatWithoutAddress');
    await abortableSleep(PAUSE_MS);
    await fetchAgentData().catch((error) => console.warn('[Voice chat] Its tunnel:', messageOf(error)));
  }
}

interface VoiceAddress {
  /** Where the voice chat is to listen. */
  readonly localPort: number;
  /** Where players find it. */
  readonly voiceHost: string;
}

/**
 * Points players to the voice chat of a server: at the given address, or else at that of its tunnel. It takes effect with
 * the next start, which also has the tunnel lead there. Without a tunnel there is nothing to write: they find it where
 * they find the server.
 */
export async function connectVoiceChat(serverId: string, given?: VoiceAddress): Promise<string | undefined> {
  const server = await findServer(serverId);
  await checkFolderTakesChanges(server);
  const link = voiceLinkOf(server);
  tellPlayersOfVoiceChat(serverId).catch((error) =>
    console.warn('[Voice chat] Its players are not told of the mod:', messageOf(error)),
  );
  if (!given && !link) return undefined;
  const service = await getOrSpawnMcConnectionForServerId(serverId);
  const { port, voiceHost } = given
    ? { port: given.localPort, voiceHost: given.voiceHost }
    : await waitForAddress(link?.tunnelId ?? '');
  const { filePath } = await askService(service, 'PUT /voice-chat', { body: { port, voiceHost } });
  return filePath;
}
