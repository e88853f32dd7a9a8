import { createElement } from 'react';
import { toast } from 'sonner';
import { create } from 'zustand';
import type { McAccount, McAccountsState } from '#shared/types/contract/game/accounts';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { host } from '../../lib/host';
import { failureIn } from '../../locales/useHostTexts';
import { AccountNotice, isSignedInAllTheSame } from './AccountNotice';

const NOBODY: McAccountsState = {
  accounts: [],
  activeAccountId: null,
  activeAccountValid: null,
  authState: 'idle',
  lastError: null,
};

interface MinecraftAccounts {
  /** The accounts as the host last sent them. */
  readonly snapshot: McAccountsState;
  /** Accounts are being switched. Microsoft's page may be hidden: the buttons that open it bring it back. */
  readonly isBusy: boolean;
}

export const useMinecraftAccountsStore = create<MinecraftAccounts>()(() => ({
  snapshot: NOBODY,
  isBusy: false,
}));

/** With whom the user plays; nobody when it is undefined. */
export const selectActiveAccount = ({ snapshot }: MinecraftAccounts): McAccount | undefined =>
  snapshot.accounts.find(({ accountId }) => accountId === snapshot.activeAccountId);

/** The same trouble may come as an answer and with the accounts: it is told once. */
function tell(problem: unknown): void {
  const show = isSignedInAllTheSame(problem) ? toast.warning : toast.error;
  show(createElement(AccountNotice, { problem, isTitle: true }), {
    id: 'minecraft-account',
    description: createElement(AccountNotice, { problem }),
  });
}

export function onMinecraftAccounts(snapshot: McAccountsState): void {
  const before = useMinecraftAccountsStore.getState().snapshot;
  useMinecraftAccountsStore.setState({ snapshot });
  if (snapshot.lastError && snapshot.lastError !== before.lastError) {
    tell(snapshot.failure ? snapshot : { message: snapshot.lastError });
  }
}

/** Answers whether it worked. Why not, the user has been told. */
async function attempt(work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (problem) {
    // The page of an earlier try is still open, and has come to the front.
    if (failureIn(problem).code !== 'microsoftPageOpen') tell(problem);
    return false;
  }
}

async function change(work: () => Promise<unknown>): Promise<boolean> {
  useMinecraftAccountsStore.setState({ isBusy: true });
  const hasWorked = await attempt(work);
  useMinecraftAccountsStore.setState({ isBusy: false });
  return hasWorked;
}

/** Lets the user sign in on Microsoft's page. The new account is the active one then. */
export const openAuth = (): Promise<boolean> =>
  attempt(async () => {
    const answer = await host().ipc.invoke(IPC_CHANNELS.MC_AUTH_NEW);
    if (!answer.success) throw answer;
  });

export const switchAccount = (accountId: string): Promise<boolean> =>
  change(() => host().ipc.invoke(IPC_CHANNELS.MC_AUTH_SWITCH, accountId));

/** Nobody is signed in to the game then. An account that is not forgotten can be chosen again without a password. */
export const signOutOfMinecraft = (options?: { readonly forget: boolean }): Promise<boolean> =>
  change(() => host().ipc.invoke(IPC_CHANNELS.MC_AUTH_CLEAR_ACTIVE, options));
