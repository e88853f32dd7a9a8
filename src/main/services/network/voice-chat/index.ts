/*
 * Players of a server talk to each other through Simple Voice Chat, which listens on a port of its own. Its settings
 * follow that port and its tunnel; the control service writes them.
 */
import { errorOf, failureOf, refusalOf } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { connectVoiceChat } from './add';

export { tellPlayersOfVoiceChat } from './add';
export { provideVoiceTunnel } from './new-server';
export { placeVoiceChat } from './place';

export function registerVoiceChatHandlers(): void {
  handle(IPC_CHANNELS.WRITE_SVC_VOICECHAT_SERVER_PROPERTIES, async (_event, { serverId, ...address }) => {
    try {
      const given = address.voiceHost === undefined ? undefined : address;
      return { success: true, filePath: await connectVoiceChat(serverId, given) };
    } catch (error) {
      return refusalOf(errorOf(failureOf(error), { cause: error }));
    }
  });
}
