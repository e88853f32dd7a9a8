import { toast } from 'sonner';
import { create } from 'zustand';
import type { McAccount, McAccountsState } from '#shared/types/contract/game/accounts';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../lib/host';
import { failureIn } from '../../locales/useHostTexts';
import { accountNotice, isStillSignedIn } from './account-notice';

const NO_ACCOUNTS: McAccountsState = {
  accounts: [],
  activeAccountId: null,
  activeAccountValid: null,
  authState: 'idle',
  lastError: null,
};

interface MinecraftAccounts {
  /** The accounts as last sent by the host. */
  readonly snapshot: McAccountsState;
  /**
   * An account is being switched or signed out. A sign-in does not count, because its button then brings
   * Microsoft's page to the front.
   */
  readonly isBusy: boolean;
}

export const useMinecraftAccountsStore = create<MinecraftAccounts>()(() => ({
  snapshot: NO_ACCOUNTS,
  isBusy: false,
}));

/** The account that the user plays with; undefined without one. */
export const selectActiveAccount = ({ snapshot }: MinecraftAccounts): McAccount | undefined =>
  snapshot.accounts.find(({ accountId }) => accountId === snapshot.activeAccountId);

/** Whether an account is changing, or a sign-in is being completed after Microsoft's page has closed. */
export const selectIsBusy = ({ isBusy, snapshot }: MinecraftAccounts): boolean =>
  isBusy || snapshot.isSigningIn === true;

/** The host may report the same problem in its answer and with the accounts, so a repetition is ignored. */
function showProblem(problem: unknown): void {
  const show = isStillSignedIn(problem) ? toast.warning : toast.error;
  show(accountNotice(problem, true), { id: 'minecraft-account', description: accountNotice(problem) });
}

export function onMinecraftAccounts(snapshot: McAccountsState): void {
  const before = useMinecraftAccountsStore.getState().snapshot;
  useMinecraftAccountsStore.setState({ snapshot });
  if (snapshot.lastError && snapshot.lastError !== before.lastError) {
    showProblem(snapshot.failure ? snapshot : { message: snapshot.lastError });
  }
}

/** Resolves with true on success. After a failure, the user has already seen the reason. */
async function runAndShowFailure(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (problem) {
    // Microsoft's page from an earlier attempt is still open, and the host has brought it to the front.
    if (failureIn(problem).code !== 'microsoftPageOpen') showProblem(problem);
    return false;
  }
}

async function change(work: () => Promise<unknown>): Promise<boolean> {
  useMinecraftAccountsStore.setState({ isBusy: true });
  const hasWorked = await runAndShowFailure(work);
  useMinecraftAccountsStore.setState({ isBusy: false });
  return hasWorked;
}

/** Lets the user sign in on Microsoft's page. The new account becomes the active one. */
export const openAuth = (): Promise<boolean> =>
  runAndShowFailure(async () => {
    const answer = await host().ipc.invoke(IPC_CHANNELS.MC_AUTH_NEW);
    if (!answer.success) throw answer;
  });

export const switchAccount = (accountId: string): Promise<boolean> =>
  change(() => host().ipc.invoke(IPC_CHANNELS.MC_AUTH_SWITCH, accountId));

/** Signs out the active account. Unless it is forgotten, the user can choose it again without a password. */
export const signOutOfMinecraft = (options?: { readonly forget: boolean }): Promise<boolean> =>
  change(() => host().ipc.invoke(IPC_CHANNELS.MC_AUTH_CLEAR_ACTIVE, options));

export const forgetMinecraftAccount = (accountId: string): Promise<boolean> =>
  change(() => host().ipc.invoke(IPC_CHANNELS.MC_AUTH_FORGET, accountId));
