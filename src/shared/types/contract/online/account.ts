import type { Failure } from '../../../texts/failures';
import type { MultihostMembershipRow } from '../../backend-rows';
import type { PlainResult } from '../../result';
import type { Request } from '../request';
import type { BackendRow } from './data';

/** Who is signed in. Tokens stay with the host. */
export interface SignedIn {
  readonly user: { readonly id: string; readonly email?: string };
}

type SignInAnswer = PlainResult<{
  readonly session: SignedIn;
  /** What the user should know of an account that is signed in all the same. */
  readonly warnings?: readonly Failure[];
}>;

interface OfServer {
  readonly serverId: string;
}

/** What signing out waits for. */
export type SignOutWait =
  { readonly done: true } | { readonly done?: false; readonly header: string; readonly message: string };

export interface AccountRequests {
  AUTH_SEND_MAGIC_LINK: Request<[{ readonly email: string; readonly redirectTo?: string }], PlainResult>;
  AUTH_VERIFY_OTP: Request<[{ readonly email: string; readonly token: string }], SignInAnswer>;
  /** The page to sign in on, and whether a browser shows it. */
  AUTH_OAUTH_GOOGLE: Request<[], PlainResult<{ readonly url: string | null; readonly isOpened: boolean }>>;
  /**
   * Takes a link that came as `SUPABASE_AUTH_CALLBACK`. After the refusal "signInLinkUnasked" the user is asked, and the
   * link is handed over once more with `isAgreed`.
   */
  AUTH_PROCESS_DEEP_LINK: Request<[url: string, isAgreed?: boolean], SignInAnswer>;
  AUTH_SIGN_OUT: Request<[], PlainResult>;
  AUTH_SIGN_OUT_SKIP: Request<[], { readonly success: true }>;

  /** A page of the product's site on which the user is signed in already. */
  GET_AUTHENTICATED_WEB_URL: Request<
    [{ readonly redirect?: string }?],
    PlainResult<{ readonly url: string }>
  >;
  CLOUD_VERIFY_USERNAME: Request<
    [{ readonly username: string; readonly serverId?: string }],
    PlainResult<{ readonly userId: string }>
  >;
  CLOUD_ADD_SERVER_USERS_BATCH: Request<
    [OfServer & { readonly userIds: readonly string[] }],
    PlainResult<{ readonly data: readonly MultihostMembershipRow[] }>
  >;
  /**
   * `username` carries the member's id. After the refusal "lastPlayStaysHere", `keepsLastPlay` is the answer: the user
   * leaves all the same.
   */
  CLOUD_REMOVE_SERVER_USER: Request<
    [OfServer & { readonly username: string; readonly keepsLastPlay?: boolean }],
    PlainResult
  >;
  CLOUD_LEAVE_PHANTOM_SERVER: Request<[OfServer], PlainResult>;
  CLOUD_DELETE_SERVER: Request<[OfServer], PlainResult>;
  CLOUD_UPDATE_USERNAME: Request<
    [{ readonly newUsername: string }],
    PlainResult<{ readonly data: BackendRow }>
  >;
  CLOUD_UPDATE_PROFILE_ICON: Request<
    [{ readonly profileIconDataUrl?: string | null }],
    PlainResult<{ readonly data: BackendRow }>
  >;
  CLOUD_UPDATE_EQUIPPED_VARIANTS: Request<
    [variants: readonly string[]],
    PlainResult<{ readonly data: BackendRow }>
  >;
  CLOUD_UPDATE_USER_PREFERENCES: Request<
    /** What is left out stays as it is. */
    [{ readonly notifications?: boolean; readonly marketing_emails?: boolean }],
    PlainResult<{ readonly data: BackendRow }>
  >;
}

export interface AccountEvents {
  AUTH_SIGNED_IN: [{ readonly session: SignedIn }];
  AUTH_SIGN_OUT_WAIT: [SignOutWait];
  /** Asks for the servers that were pinned while nobody was signed in. */
  REQUEST_GUEST_PINNED: [Readonly<Record<string, never>>];
}

export interface AccountMessages {
  REPLY_GUEST_PINNED: [serverIds: readonly string[]];
}
