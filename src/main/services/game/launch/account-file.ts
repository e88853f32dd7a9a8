import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { replaceFile } from '#node/safe-file';
import { services } from '#node/services';
import { extractMinecraftJwtXuid, getRefreshToken, type LaunchSession, storeRenewedToken } from '../accounts';
import { getVezorIvariveDir } from '../instances';

/*
 * The launcher can read the player's sign-in only from a file. The file exists only while the launcher needs it,
 * and only the user can read it.
 */

const pathOf = () => join(getVezorIvariveDir(), 'portablemc_msa.json');

export interface AccountFile {
  readonly path: string;
  /** Deletes the file, after storing the token that the launcher may have renewed. */
  readonly remove: () => Promise<void>;
}

/** The launcher can renew a sign-in only with an application id that a developer has registered: a UUID with dashes. */
const canLauncherRenew = () => services().microsoft.applicationId.includes('-');

export async function writePortableMCMsaDb({
  accountId,
  accessToken,
  uuid,
  username,
}: LaunchSession): Promise<AccountFile> {
  const path = pathOf();
  // If the launcher cannot use the refresh token, the token stays in the secret store.
  const refreshToken = canLauncherRenew()
    ? await getRefreshToken(accountId).catch(() => undefined)
    : undefined;
  const account = {
    app_id: services().microsoft.applicationId,
    refresh_token: refreshToken ?? '',
    access_token: accessToken,
    uuid,
    username,
    xuid: extractMinecraftJwtXuid(accessToken),
  };
  try {
    await replaceFile(path, JSON.stringify({ accounts: [account] }, null, 2), {
      mode: 0o600,
      skipsFlush: true,
    });
  } catch (cause) {
    throw new FailureError('launcherAccountNotWritten', { detail: messageOf(cause) }, { cause });
  }
  return {
    path,
    async remove() {
      const renewed = refreshToken && (await readRefreshToken(path, uuid));
      await removeAccountFile();
      if (renewed && renewed !== refreshToken) await storeRenewedToken(accountId, refreshToken, renewed);
    },
  };
}

async function readRefreshToken(path: string, uuid: string): Promise<string | undefined> {
  try {
    const { accounts } = JSON.parse(await readFile(path, 'utf8'));
    const account = accounts.find((one: { readonly uuid?: unknown }) => one.uuid === uuid);
    return typeof account?.refresh_token === 'string' ? account.refresh_token : undefined;
  } catch {
    return undefined;
  }
}

/** Deletes the file. Also used at the start, because an earlier run may have crashed. */
export const removeAccountFile = (): Promise<void> => rm(pathOf(), { force: true });
