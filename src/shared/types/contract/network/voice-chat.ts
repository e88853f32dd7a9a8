import type { PlainResult } from '../../result';
import type { Request } from '../request';

export interface VoiceChatRequests {
  /**
   * Sets the voice chat's port, and the address at which players reach it. Without an address, waits for the server's
   * tunnel for the voice chat and uses its address. Without such a tunnel, no file is written.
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
