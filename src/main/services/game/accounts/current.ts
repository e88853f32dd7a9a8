import { join } from 'node:path';
import { systemSecrets } from '#node/secrets';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { sendToRenderer } from '../../app/broadcast';
import { accountsFile } from './accounts-file';
import { linkMinecraftAccountToVezorIvarive, unlinkMinecraftAccount } from './link';
import { microsoftSignIn } from './microsoft';
import { MinecraftAccounts } from './minecraft-accounts';
import type { LaunchSession } from './session';

/** The Minecraft accounts in this run's user-data folder. */
export const minecraftAccounts = new MinecraftAccounts({
  file: accountsFile(join(application.userDataDir, 'minecraft-accounts.json')),
  secrets: systemSecrets(`${application.name} Minecraft ${application.userDataDir}`),
  signIn: microsoftSignIn,
  sendState: (state) => sendToRenderer(IPC_CHANNELS.MC_ACCOUNTS_UPDATED, state),
  link: linkMinecraftAccountToVezorIvarive,
  unlink: unlinkMinecraftAccount,
});

/** A session of the active account. Throws a failure that tells the player what to do. */
export const getActiveLaunchSession = (signal?: AbortSignal): Promise<LaunchSession> =>
  minecraftAccounts.launchSession(signal);

/** The token with which a launcher renews the session itself. Throws while the secret store is locked or missing. */
export const getRefreshToken = (accountId: string): Promise<string | undefined> =>
  minecraftAccounts.refreshToken(accountId);

/** Stores a token that a launcher has renewed. */
export const storeRenewedToken = (accountId: string, before: string, renewed: string): Promise<void> =>
  minecraftAccounts.storeRenewedToken(accountId, before, renewed);
