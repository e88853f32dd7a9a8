import { isAbort } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { type Step, walk } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import type { SignedIn } from '#shared/types/contract/online/account';
import { application } from '../../../application';
import { backendClient, clearAuthStorage, storedSession } from '../backend';
import { announceAccount, clearSupabaseCache } from '../mirror';
import { Account } from './account';
import { endSession, type SignIn, userOf } from './sign-in';

/** What an account goes through on this computer. */
export interface AccountRoads {
  /** The user gives up the membership of a shared server, which `end` ends at last. A failure before keeps it. */
  readonly leaveGroup: (
    userId: string,
    cloudServerId: string,
    leaving: { readonly end: () => Promise<void>; readonly keepsLastPlay?: boolean },
  ) => Promise<void>;
  /** The owner of a shared server gives it up for everybody, also without a copy of its world here. */
  readonly endGroup: (cloudServerId: string) => Promise<void>;
  readonly signIn: readonly Step<SignIn>[];
  /** Also for somebody who was signed in when the application last ran. */
  readonly open: readonly Step<Account>[];
  readonly signOut: readonly Step<Account | undefined>[];
}

let roads: AccountRoads | undefined;
export const takeRoads = (given: AccountRoads): void => {
  roads = given;
};

let current: { readonly account: Account; readonly opened: Promise<readonly Failure[]> } | undefined;

export const currentAccount = (): Account | undefined => current?.account;

/** Answers what the user must be told. The account that was there before makes way. */
export function enterAccount(user: SignedIn['user']): Promise<readonly Failure[]> {
  if (current?.account.user.id === user.id) return current.opened;
  leaveAccount();
  announceAccount(user);
  const account = new Account(user);
  const opened = walk('Account', roads?.open ?? [], { on: account, signal: account.signal }).catch(
    (error) => {
      if (isAbort(error) || account.signal.aborted) return [];
      throw error;
    },
  );
  current = { account, opened };
  return opened;
}

function leaveAccount(): void {
  if (!current) return;
  current.account.close();
  current = undefined;
  clearSupabaseCache();
}

let following: Promise<void> | undefined;

/**
 * Follows what the backend's client learns of the session: one that could not be renewed while the network was away is
 * there later, and one that the service has ended is over.
 */
export function followSession(): Promise<void> {
  following ??= backendClient().then((client) => {
    client?.auth.onAuthStateChange((event, session) => {
      // Later: the client waits for its listeners, and is asked by what comes now.
      setImmediate(async () => {
        // Without a session at the start, it cannot be renewed yet, or it was of no use and is deleted.
        const isOver = event === 'SIGNED_OUT' || (event === 'INITIAL_SESSION' && !(await storedSession()));
        if (isOver) leaveAccount();
        else if (event !== 'SIGNED_IN' && session) void enterAccount(userOf(session));
      });
    });
  });
  return following;
}

/** Tells the first page who was signed in. The account itself is taken up when the window stands. */
export async function announceLastAccount(): Promise<void> {
  const session = await storedSession();
  if (session && !current) announceAccount(session.user);
}

/** Goes on with the account that was signed in when the application last ran, also while the backend is out of reach. */
export async function takeUpSession(): Promise<void> {
  const session = await storedSession();
  if (!session) return;
  void enterAccount(session.user);
  await followSession();
}

/**
 * A session that comes when the user was already told of a failure must not be there at the next start, unless another
 * attempt has worked since.
 */
export function dropSession({ opening, user }: SignIn): void {
  if (!user) void opening?.then(() => (current ? undefined : endSession())).catch(() => {});
}

/** In every case, also when nobody could be told. */
export async function forgetAccount(): Promise<void> {
  leaveAccount();
  try {
    await clearAuthStorage();
  } catch (cause) {
    throw new FailureError(
      'signOutNotStored',
      { file: `${application.userDataDir}/supabase-auth.json` },
      { cause },
    );
  }
  // There is nothing left to tell the service: only the client hears of it.
  await endSession().catch(() => {});
}
