/*
 * Players talk to each other through the mod Simple Voice Chat, which uses its own port. The control service writes
 * its settings, which depend on that port and its tunnel.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';
import { connectVoiceChat } from './add';

export { addVoiceChatModForPlayers } from './add';
export { configureVoiceChat } from './configure';

export function registerVoiceChatHandlers(): void {
  handlePlain(
    IPC_CHANNELS.WRITE_SVC_VOICECHAT_SERVER_PROPERTIES,
    async (_event, { serverId, ...address }) => {
      const given = address.voiceHost === undefined ? undefined : address;
      return { filePath: await connectVoiceChat(serverId, given) };
    },
  );
}
