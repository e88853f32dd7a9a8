/*
 * The Microsoft accounts with which the user plays. Only Microsoft can tell whether an account is still signed in, so no
 * account is removed while Microsoft does not answer.
 */
import { timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { openForeignWindow } from '../../../shell';
import { minecraftAccounts } from './current';
import { clearSelection, linkActive, linkedAccounts, selectLinked } from './link';
import { microsoftSignIn } from './microsoft';
import { SignInWindow } from './sign-in-window';

export { getActiveLaunchSession, getRefreshToken, storeRenewedToken } from './current';
export { environmentFailureOf } from './environment-failures';
export { extractMinecraftJwtXuid, type LaunchSession } from './session';

/** How long the window waits to learn which accounts are still signed in. */
const VALIDATION_TIMEOUT_MS = 30_000;

/** Sends the known accounts to the window, if there are any. */
export async function sendMinecraftAccounts(): Promise<void> {
  if ((await minecraftAccounts.list()).accounts.length > 0) await minecraftAccounts.broadcastState();
}

export async function checkMinecraftAccounts(_context: unknown, signal: AbortSignal): Promise<void> {
  await minecraftAccounts.check(signal);
}

async function linkActiveAccount(): Promise<void> {
  const active = await minecraftAccounts.active();
  // An account that was linked before needs no session.
  const session = active && (await minecraftAccounts.session(active.accountId).catch(() => undefined));
  await linkActive(active, session?.accessToken);
}

/** Links the active Minecraft account after a sign-in to the application. */
export async function linkMinecraftAccount(): Promise<void> {
  if (await minecraftAccounts.active()) await linkActiveAccount();
}

export function registerMinecraftAccountIpcHandlers(): void {
  const page = new SignInWindow(openForeignWindow, microsoftSignIn);
  handle(IPC_CHANNELS.MC_AUTH_GET_ACCOUNTS, async () => {
    const accounts = await minecraftAccounts.check(timeLimit(VALIDATION_TIMEOUT_MS));
    await minecraftAccounts.broadcastState();
    return accounts;
  });
  handle(IPC_CHANNELS.MC_AUTH_SWITCH, (_event, accountId) => minecraftAccounts.switchTo(accountId));
  handlePlain(IPC_CHANNELS.MC_AUTH_NEW, async () => {
    try {
      await minecraftAccounts.add(await page.ask(() => minecraftAccounts.markSigningIn(true)));
    } catch (error) {
      console.warn('[MCAuth] The sign-in was not completed:', messageOf(error));
      throw error;
    } finally {
      await minecraftAccounts.markSigningIn(false);
    }
  });
  handle(IPC_CHANNELS.MC_AUTH_CLEAR_ACTIVE, (_event, options) => minecraftAccounts.clearActive(options));
  handle(IPC_CHANNELS.MC_AUTH_FORGET, (_event, accountId) => minecraftAccounts.forget(accountId));

  handlePlain(IPC_CHANNELS.MC_LINKED_ACCOUNTS_LIST, async () => ({ accounts: await linkedAccounts() }));
  handlePlain(IPC_CHANNELS.MC_LINKED_ACCOUNTS_SELECT, (_event, uuid) => selectLinked(uuid));
  handlePlain(IPC_CHANNELS.MC_LINKED_ACCOUNTS_CLEAR_SELECTION, () => clearSelection());
  handlePlain(IPC_CHANNELS.MC_LINK_ACTIVE_ACCOUNT, () => linkActiveAccount());
}
