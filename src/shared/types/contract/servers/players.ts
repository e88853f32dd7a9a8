import type { PlainResult } from '../../result';
import type { Request } from '../request';

interface Player {
  readonly serverId: string;
  readonly playerName: string;
}

export interface PlayerRequests {
  /**
   * A command such as "whitelist add Steve", which also works while the server is offline. `reason` is the reason for
   * a ban.
   */
  MODIFY_PLAYER: Request<
    [{ readonly serverId: string; readonly command: string; readonly reason?: string }],
    PlainResult
  >;
  DELETE_PLAYER_DATA: Request<
    [{ readonly serverId: string; readonly playerId: string; readonly playerName?: string }],
    PlainResult<{ readonly message: string }>
  >;
  REFRESH_SERVER_PROPERTIES: Request<
    [{ readonly serverId: string; readonly serverPath: string }],
    PlainResult
  >;
  /** This and the following requests need a running game, which updates its player lists itself. */
  ADD_WHITELIST_PLAYER: Request<[Player], PlainResult>;
  REMOVE_WHITELIST_PLAYER: Request<[Player], PlainResult>;
  KICK_NON_WHITELISTED: Request<[{ readonly serverId: string }], PlainResult>;
  BAN_PLAYER: Request<[Player & { readonly reason?: string }], PlainResult>;
  UNBAN_PLAYER: Request<[Player], PlainResult>;
  MAKE_OPERATOR: Request<[Player], PlainResult>;
  REMOVE_OPERATOR: Request<[Player], PlainResult>;
}
