import { abortableSleep } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { serverKindOf } from '#shared/rules/server-kinds';
import { isVoiceChatListedForPlayers } from '#shared/rules/voice-chat';
import { installFromModrinth } from '../../content/installed';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import { checkFolderTakesChanges, findServer } from '../../servers/list';
import { fetchAgentData, getTunnelInfo, voiceAddressOf } from '../tunnels';
import { voiceLinkOf } from './configure';

/** On a server with plugins, players also need the mod, so it is added to the mods that they are asked to install. */
export async function addVoiceChatModForPlayers(serverId: string): Promise<void> {
  const server = await findServer(serverId);
  const { serverType, version: gameVersion } = server;
  if (serverKindOf(serverType)?.content !== 'plugins' || !gameVersion || isVoiceChatListedForPlayers(server))
    return;
  const mod = { 'simple-voice-chat': 'Simple Voice Chat' };
  await installFromModrinth(serverId, mod, { gameVersion, loader: 'fabric' }, 'client');
}

const MAX_POLLS = 24;
const PAUSE_MS = 500;

/** Waits for the address of a new tunnel. */
async function waitForAddress(tunnelId: string) {
  for (let attempt = 1; ; attempt++) {
    const address = voiceAddressOf(getTunnelInfo(tunnelId));
    if (address) return address;
    if (attempt === MAX_POLLS) throw new FailureError('voiceChatWithoutAddress');
    await abortableSleep(PAUSE_MS);
    await fetchAgentData().catch((error) =>
      console.warn('[Voice chat] Could not read the tunnel:', messageOf(error)),
    );
  }
}

interface VoiceAddress {
  /** The port on this computer that the voice chat uses. */
  readonly localPort: number;
  /** The public address for players. */
  readonly voiceHost: string;
}

/**
 * Sets the address that players use for a server's voice chat: the given one, or that of its tunnel. It
 * takes effect at the next start, which also points the tunnel at the voice chat. Without a tunnel nothing
 * is written, because players then use the server's own address.
 */
export async function connectVoiceChat(serverId: string, given?: VoiceAddress): Promise<string | undefined> {
  const server = await findServer(serverId);
  await checkFolderTakesChanges(server);
  const link = voiceLinkOf(server);
  addVoiceChatModForPlayers(serverId).catch((error) =>
    console.warn('[Voice chat] Could not add the mod to the mods for players:', messageOf(error)),
  );
  if (!given && !link) return undefined;
  const service = await getOrSpawnMcConnectionForServerId(serverId);
  const { port, voiceHost } = given
    ? { port: given.localPort, voiceHost: given.voiceHost }
    : await waitForAddress(link?.tunnelId ?? '');
  const { filePath } = await askService(service, 'PUT /voice-chat', { body: { port, voiceHost } });
  return filePath;
}
