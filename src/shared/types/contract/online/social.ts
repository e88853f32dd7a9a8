import type { Failure } from '../../../texts/failures';
import type { CloudServerRow, PresenceStatus, RecentlyJoinedServer } from '../../backend-rows';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

interface FriendListEntry {
  readonly id: string;
  readonly username: string;
  readonly status: PresenceStatus;
  readonly avatarUrl: string;
}

export interface FriendListPage {
  readonly friends: readonly FriendListEntry[];
  readonly hasMore: boolean;
  readonly total: number;
}

interface Page {
  readonly offset?: number;
  readonly limit?: number;
}

interface OfNotification {
  readonly notificationId: string;
}

export interface PublicServersQuery {
  readonly limit?: number;
  readonly search?: string;
  readonly filters?: readonly ('online' | 'offline' | 'favorited' | 'friends')[];
  /** The results that are already visible. */
  readonly excludeIds?: readonly string[];
  readonly pinnedIds?: readonly string[];
  readonly friendIds?: readonly string[];
  readonly currentUserId?: string | null;
}

/** An invitation to a server on this computer. */
export interface ServerInvite {
  /** The server's local id. */
  readonly serverId: string;
  readonly username: string;
  /** Given for a known user, who may have another name by now. */
  readonly userId?: string;
}

export type PublicServer = CloudServerRow & { readonly owner_username: string | null };

/** Where nothing else is said, `serverId` is the id of the server's row in the backend. */
export interface SocialRequests {
  FRIENDS_GET_LIST: Request<[Page?], PlainResult<FriendListPage>>;
  FRIENDS_GET_CACHED: Request<[Page?], PlainResult<FriendListPage>>;
  FRIEND_REQUEST_SEND: Request<[{ readonly username: string }], PlainResult>;
  FRIEND_REQUEST_ACCEPT: Request<[OfNotification], PlainResult>;
  FRIEND_REQUEST_REJECT: Request<[OfNotification], PlainResult>;
  FRIEND_REMOVE: Request<[{ readonly friendUserId: string }], PlainResult>;
  /** These three do nothing: the window always receives the online status of friends. */
  FRIENDS_PRESENCE_SUBSCRIBE: Request<[unknown?], { readonly success: true }>;
  FRIENDS_PRESENCE_UNSUBSCRIBE: Request<[unknown?], { readonly success: true }>;
  FRIEND_JOIN_SERVER: Request<[unknown?], { readonly success: true }>;

  SERVER_INVITE_SEND: Request<[ServerInvite], PlainResult>;
  SERVER_INVITE_ACCEPT: Request<[OfNotification], PlainResult>;
  SERVER_INVITE_REJECT: Request<[OfNotification], PlainResult>;
  EXTERNAL_SERVER_PIN: Request<[{ readonly serverId: string; readonly pinned: boolean }], PlainResult>;
  /** `keepsLastPlay`: see CLOUD_REMOVE_SERVER_USER. */
  EXTERNAL_SERVER_LEAVE: Request<
    [{ readonly serverId: string; readonly keepsLastPlay?: boolean }],
    PlainResult
  >;

  REQUEST_WHITELIST: Request<
    [{ readonly serverId: string; readonly minecraftUsername: string; readonly minecraftId: string }],
    PlainResult
  >;
  WHITELIST_REQUEST_ACCEPT: Request<[OfNotification], PlainResult>;
  WHITELIST_REQUEST_REJECT: Request<[OfNotification], PlainResult>;

  GET_RECENTLY_JOINED_SERVERS: Request<[], readonly RecentlyJoinedServer[]>;
  RECENTLY_JOINED_MOVE_TO_FRONT: Request<[{ readonly serverId: string }], void>;
}

export interface SocialPlainRequests {
  FETCH_PUBLIC_SERVERS: Request<
    [PublicServersQuery?],
    PlainResult<{ readonly data: readonly PublicServer[] }>
  >;
}

export interface SocialEvents {
  RECENTLY_JOINED_SERVERS_CHANGED: [readonly RecentlyJoinedServer[]];
  /** The backend refuses a server of this computer, so friends cannot see its current state. */
  SERVER_NOT_PUBLISHED: [{ readonly serverName: string; readonly failure: Failure }];
}
