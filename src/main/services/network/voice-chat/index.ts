/*
 * Players of a server talk to each other through Simple Voice Chat, which listens on a port of its own. Its settings
 * follow that port and its tunnel; the control service writes them.
 */
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handlePlain } from '../../../channels';
import { connectVoiceChat } from './add';

export { tellPlayersOfVoiceChat } from './add';
export { provideVoiceTunnel } from './new-server';
export { placeVoiceChat } from './place';

export function registerVoiceChatHandlers(): void {
  handlePlain(
    IPC_CHANNELS.WRITE_SVC_VOICECHAT_SERVER_PROPERTIES,
    async (_event, { serverId, ...address }) => {
      const given = address.voiceHost === undefined ? undefined : address;
      return { filePath: await connectVoiceChat(serverId, given) };
    },
  );
}
