import { isAbort } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { runSteps, type Step } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import type { SignedIn } from '#shared/types/contract/online/account';
import { application } from '../../../application';
import { backendClient, clearAuthStorage, storedSession } from '../backend';
import { announceAccount, clearSupabaseCache } from '../mirror';
import { Account } from './account';
import { endSession, type SignIn, userOf } from './sign-in';

/** The steps and procedures of an account that involve other families of services. */
export interface AccountWorkflows {
  /**
   * Gives up the membership of a shared server. `end` removes it as the last step; after an earlier failure
   * the membership stays. `keepsLastPlay`: leaves even if the latest changes then exist only on this computer.
   */
  readonly leaveGroup: (
    userId: string,
    cloudServerId: string,
    leaving: { readonly end: () => Promise<void>; readonly keepsLastPlay?: boolean },
  ) => Promise<void>;
  /** Ends a shared server for all members, even if this computer has no copy of its world. */
  readonly endSharing: (cloudServerId: string) => Promise<void>;
  readonly signIn: readonly Step<SignIn>[];
  /** Runs after a sign-in, and at the start for the user of the last run. */
  readonly open: readonly Step<Account>[];
  readonly signOut: readonly Step<Account | undefined>[];
}

let workflows: AccountWorkflows | undefined;
export const setWorkflows = (given: AccountWorkflows): void => {
  workflows = given;
};

let current: { readonly account: Account; readonly opened: Promise<readonly Failure[]> } | undefined;

export const currentAccount = (): Account | undefined => current?.account;

/** Makes a user the current account, in place of the previous one. Resolves with failures that the user must see. */
export function openAccount(user: SignedIn['user']): Promise<readonly Failure[]> {
  if (current?.account.user.id === user.id) return current.opened;
  closeAccount();
  announceAccount(user);
  const account = new Account(user);
  const opened = runSteps('Account', workflows?.open ?? [], {
    context: account,
    signal: account.signal,
  }).catch((error) => {
    if (isAbort(error) || account.signal.aborted) return [];
    throw error;
  });
  current = { account, opened };
  return opened;
}

function closeAccount(): void {
  if (!current) return;
  current.account.close();
  current = undefined;
  clearSupabaseCache();
}

let following: Promise<void> | undefined;

/**
 * Follows changes of the session that the backend's client reports: a session can be renewed once the
 * network is back, or be ended by the service.
 */
export function followSession(): Promise<void> {
  following ??= backendClient().then((client) => {
    client?.auth.onAuthStateChange((event, session) => {
      // Deferred, because the client waits for its listeners and this code calls the client.
      setImmediate(async () => {
        // No session at the start means that it cannot be renewed yet, or that it was invalid and is deleted.
        const isOver = event === 'SIGNED_OUT' || (event === 'INITIAL_SESSION' && !(await storedSession()));
        if (isOver) closeAccount();
        // The steps of a sign-in open the new account themselves.
        else if (event !== 'SIGNED_IN' && session) void openAccount(userOf(session));
      });
    });
  });
  return following;
}

/** Tells the first page who was signed in. The account is loaded later, when the window is open. */
export async function announceStoredAccount(): Promise<void> {
  const session = await storedSession();
  if (session && !current) announceAccount(session.user);
}

/** Continues with the account of the last run, even while the backend is offline. */
export async function resumeSession(): Promise<void> {
  const session = await storedSession();
  if (!session) return;
  void openAccount(session.user);
  await followSession();
}

/** Ends a session that opens after the user has already seen the sign-in fail, unless a later attempt has succeeded. */
export function endLateSession({ opening, user }: SignIn): void {
  if (!user) void opening?.then(() => (current ? undefined : endSession())).catch(() => {});
}

/** Removes the account from this computer, even if other users could not be informed. */
export async function removeAccount(): Promise<void> {
  closeAccount();
  try {
    await clearAuthStorage();
  } catch (cause) {
    throw new FailureError(
      'signOutNotStored',
      { file: `${application.userDataDir}/supabase-auth.json` },
      { cause },
    );
  }
  // Only resets the client: the service was informed before.
  await endSession().catch(() => {});
}
