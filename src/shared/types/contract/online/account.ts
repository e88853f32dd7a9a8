import type { Failure } from '../../../texts/failures';
import type { MultihostMembershipRow } from '../../backend-rows';
import type { PlainResult } from '../../result';
import type { Request } from '../request';
import type { BackendRow } from './data';

/** The signed-in user. Tokens stay in the host. */
export interface SignedIn {
  readonly user: { readonly id: string; readonly email?: string };
}

type SignInAnswer = PlainResult<{
  readonly session: SignedIn;
  /** Problems after a successful sign-in. */
  readonly warnings?: readonly Failure[];
}>;

interface OfServer {
  /** The id of the server's row in the backend. */
  readonly serverId: string;
}

/** Why signing out has to wait. */
export type SignOutWait =
  { readonly done: true } | { readonly done?: false; readonly header: string; readonly message: string };

export interface AccountRequests {
  AUTH_SEND_MAGIC_LINK: Request<[{ readonly email: string; readonly redirectTo?: string }], PlainResult>;
  AUTH_VERIFY_OTP: Request<[{ readonly email: string; readonly token: string }], SignInAnswer>;
  /** The address of the sign-in page, and whether a browser has opened it. */
  AUTH_OAUTH_GOOGLE: Request<[], PlainResult<{ readonly url: string | null; readonly isOpened: boolean }>>;
  /**
   * Processes a link from `SUPABASE_AUTH_CALLBACK`. After the refusal "signInLinkUnasked", the window asks the user
   * and sends the link again with `isAgreed`.
   */
  AUTH_PROCESS_DEEP_LINK: Request<[url: string, isAgreed?: boolean], SignInAnswer>;
  AUTH_SIGN_OUT: Request<[], PlainResult>;
  /** Ends a wait for uploads, which AUTH_SIGN_OUT_WAIT has announced. */
  AUTH_SIGN_OUT_SKIP: Request<[], { readonly success: true }>;

  /** The address of a page on the product's website with the user already signed in. */
  GET_AUTHENTICATED_WEB_URL: Request<
    [{ readonly redirect?: string }?],
    PlainResult<{ readonly url: string }>
  >;
  /** Finds a user who can become a member of the server. */
  CLOUD_VERIFY_USERNAME: Request<
    [{ readonly username: string; readonly serverId?: string }],
    PlainResult<{ readonly userId: string }>
  >;
  CLOUD_ADD_SERVER_USERS_BATCH: Request<
    [OfServer & { readonly userIds: readonly string[] }],
    PlainResult<{ readonly data: readonly MultihostMembershipRow[] }>
  >;
  /**
   * `username` contains the member's id. After the refusal "lastPlayStaysHere", `keepsLastPlay` confirms that the
   * user leaves although the latest changes of the world then exist only on this computer.
   */
  CLOUD_REMOVE_SERVER_USER: Request<
    [OfServer & { readonly username: string; readonly keepsLastPlay?: boolean }],
    PlainResult
  >;
  /** Leaves a shared server that is not on this computer. */
  CLOUD_LEAVE_PHANTOM_SERVER: Request<[OfServer], PlainResult>;
  /** Deletes only the row through which other users see the server. */
  CLOUD_DELETE_SERVER: Request<[OfServer], PlainResult>;
  CLOUD_UPDATE_USERNAME: Request<
    [{ readonly newUsername: string }],
    PlainResult<{ readonly data: BackendRow }>
  >;
  CLOUD_UPDATE_PROFILE_ICON: Request<
    [{ readonly profileIconDataUrl?: string | null }],
    PlainResult<{ readonly data: BackendRow }>
  >;
  /** Replaces the ids of the profile's decorations. */
  CLOUD_UPDATE_EQUIPPED_VARIANTS: Request<
    [variants: readonly string[]],
    PlainResult<{ readonly data: BackendRow }>
  >;
  CLOUD_UPDATE_USER_PREFERENCES: Request<
    /** Missing fields stay unchanged. */
    [{ readonly notifications?: boolean; readonly marketing_emails?: boolean }],
    PlainResult<{ readonly data: BackendRow }>
  >;
}

export interface AccountEvents {
  AUTH_SIGNED_IN: [{ readonly session: SignedIn }];
  AUTH_SIGN_OUT_WAIT: [SignOutWait];
  /** Asks the window for the servers that the user pinned before the sign-in. */
  REQUEST_GUEST_PINNED: [Readonly<Record<string, never>>];
}

export interface AccountMessages {
  REPLY_GUEST_PINNED: [serverIds: readonly string[]];
}
