import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** A Microsoft account that owns the game. Its tokens stay in the host. */
export interface McAccount {
  readonly accountId: string;
  /** Equal to `accountId`. */
  readonly uuid: string;
  readonly name: string;
  /** Milliseconds since the epoch. */
  readonly lastUsedAt: number;
}

export interface McAccounts {
  readonly accounts: readonly McAccount[];
  readonly activeAccountId: string | null;
}

export interface McAccountsState extends McAccounts {
  /** Null while unknown, such as without a network. */
  readonly activeAccountValid: boolean | null;
  readonly authState: 'idle' | 'authenticated' | 'error';
  /** Microsoft's page has closed, and the sign-in is being completed. */
  readonly isSigningIn?: boolean;
  readonly lastError: string | null;
  readonly failure?: Failure;
}

/** A game account that the user has linked to their account of the application. */
export interface LinkedMcAccount {
  readonly uuid: string;
  readonly mc_username: string | null;
  readonly xuid: string | null;
}

export interface McAccountRequests {
  MC_AUTH_GET_ACCOUNTS: Request<[], McAccounts>;
  MC_AUTH_SWITCH: Request<[accountId: string], McAccounts>;
  /** Opens Microsoft's page. Returns when the user has signed in or closed the page. */
  MC_AUTH_NEW: Request<[], PlainResult>;
  /** The account stays on the list and can be selected again without a password, unless `forget` is set. */
  MC_AUTH_CLEAR_ACTIVE: Request<[options?: { readonly forget: boolean }], McAccounts>;
  /** Removes any account from the list. */
  MC_AUTH_FORGET: Request<[accountId: string], McAccounts>;
  MC_LINKED_ACCOUNTS_LIST: Request<[], PlainResult<{ readonly accounts: readonly LinkedMcAccount[] }>>;
  /** Selects the account that friends see and servers allow. The active account, which starts the game, stays. */
  MC_LINKED_ACCOUNTS_SELECT: Request<[uuid: string], PlainResult>;
  MC_LINKED_ACCOUNTS_CLEAR_SELECTION: Request<[], PlainResult>;
  MC_LINK_ACTIVE_ACCOUNT: Request<[], PlainResult>;
}

export interface McAccountEvents {
  MC_ACCOUNTS_UPDATED: [McAccountsState];
}
