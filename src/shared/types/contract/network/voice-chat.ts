import type { PlainResult } from '../../result';
import type { Request } from '../request';

export interface VoiceChatRequests {
  /**
   * Has the voice chat of a server listen on a port, and its players look for it at an address. Where none is given, it
   * is that of the server's tunnel for the voice chat, which is waited for. Without a tunnel, no file is written.
   */
  WRITE_SVC_VOICECHAT_SERVER_PROPERTIES: Request<
    [
      { readonly serverId: string } & (
        | { readonly localPort: number; readonly voiceHost: string }
        | { readonly localPort?: undefined; readonly voiceHost?: undefined }
      ),
    ],
    PlainResult<{ readonly filePath?: string }>
  >;
}
