import { readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { replaceFile } from '#node/safe-file';
import { services } from '#node/services';
import { extractMinecraftJwtXuid, getRefreshToken, type LaunchSession, takeRenewedToken } from '../accounts';
import { getVezorIvariveDir } from '../instances';

/*
 * The launcher reads the sign-in of the player from a file, and nowhere else. The file is there only while the launcher
 * needs it, and for the player alone.
 */

const pathOf = () => join(getVezorIvariveDir(), 'portablemc_msa.json');

export interface AccountFile {
  readonly path: string;
  /** Takes the file away, and with it what the launcher has renewed. */
  readonly remove: () => Promise<void>;
}

/** Only ids that somebody has registered for an application of their own let the launcher renew a sign-in. */
const canLauncherRenew = () => services().microsoft.applicationId.includes('-');

export async function writePortableMCMsaDb({
  accountId,
  accessToken,
  uuid,
  username,
}: LaunchSession): Promise<AccountFile> {
  const path = pathOf();
  // What is of no use to the launcher does not leave the secret store.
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
      isPassing: true,
    });
  } catch (cause) {
    throw new FailureError('launcherAccountNotWritten', { detail: messageOf(cause) }, { cause });
  }
  return {
    path,
    async remove() {
      const renewed = refreshToken && (await readRefreshToken(path, uuid));
      await removeAccountFile();
      if (renewed && renewed !== refreshToken) await takeRenewedToken(accountId, refreshToken, renewed);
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

/** Also for what a run of the application has left that was cut short. */
export const removeAccountFile = (): Promise<void> => rm(pathOf(), { force: true });
