/*
 * Finds new versions of the application. Where it can update itself, it downloads them and installs them when it
 * quits; elsewhere it shows the user how to update.
 */
import { watchFile } from 'node:fs';
import { messageOf } from '#node/errors';
import { FailureError, refusalOf } from '#node/failure';
import { exists } from '#node/paths';
import { services } from '#node/services';
import type { ManualUpdateCheckResult } from '#shared/types/contract/app/updates';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { handle } from '../../../channels';
import { sendToRenderer } from '../broadcast';
import { findInstallation, installedVersion } from './installation';
import { createInstaller } from './installers';
import { checkForManualUpdate } from './manual-check';
import { type Trigger, Updater, type UpdaterParts } from './updater';

export {
  checkUpdateSignature,
  downloadUpdate,
  prepareUpdate,
  type Update,
  type UpdaterParts,
} from './updater';

const SIX_HOURS_MS = 6 * 60 * 60 * 1000;
const FIRST_MANUAL_CHECK_MS = 10_000;
/** How often to check whether a package manager has replaced the start program. */
const WATCH_MS = 5000;

/** Undefined where a package manager or the user updates the application. */
let updater: Promise<Updater | undefined> = Promise.resolve(undefined);

/** Tells the user when a package manager has replaced or removed the application while it runs. */
async function reportInstalledVersion(): Promise<string | undefined> {
  const version = await installedVersion();
  const isComplete = await exists(application.mainScript);
  if (isComplete && (!version || version === application.version)) return undefined;
  const update = version
    ? ({ version, installs: 'done' } as const)
    : ({ version: application.version, installs: 'removed' } as const);
  sendToRenderer('UPDATE_DOWNLOADED', update);
  return version;
}

async function offerManualUpdate({ hasUpdate, updateInfo }: ManualUpdateCheckResult): Promise<void> {
  if (!hasUpdate || !updateInfo || updateInfo.latestVersion === (await reportInstalledVersion())) return;
  sendToRenderer('UPDATE_AVAILABLE_MANUAL', updateInfo);
}

export function registerUpdateHandlers(parts: UpdaterParts): void {
  updater = findInstallation().then((installed) => {
    // Without a signing key, downloads cannot be verified, so users download updates from the website.
    const installer = services().updates.signingKey ? createInstaller(installed) : undefined;
    return installer && new Updater(installer, parts);
  });
  handle(
    IPC_CHANNELS.IS_AUTO_UPDATE_SUPPORTED,
    async () => !application.isPackaged || Boolean(await updater),
  );
  handle(IPC_CHANNELS.START_APP_UPDATE, async () => {
    const own = await updater;
    return own ? own.startUpdate() : refusalOf(new FailureError('updaterNotActive'));
  });
  handle('CHECK_FOR_MANUAL_UPDATE', async (_event, force) => {
    const result = await checkForManualUpdate(Boolean(force));
    await offerManualUpdate(result);
    return result;
  });
  handle('CHECK_FOR_APP_UPDATES', async () => {
    const own = await updater;
    if (own) return own.checkForUser();
    const result = await checkForManualUpdate();
    await offerManualUpdate(result);
    const { updateInfo, ...answer } = result;
    return { type: 'manual', ...answer };
  });
}

/** Starts to check for new versions. Does nothing in a checkout. */
export async function startUpdateChecks(): Promise<void> {
  if (!application.isPackaged) return;
  const own = await updater;
  await own
    ?.finishEarlierUpdate()
    .catch((error) =>
      console.warn('[Updates] Could not finish or clean up an earlier update:', messageOf(error)),
    );
  const watched = { interval: WATCH_MS, persistent: false };
  if (!own) watchFile(application.program, watched, () => void reportInstalledVersion());
  if (!services().updates.feed) return;
  const check = async (trigger: Trigger) =>
    own ? own.runAutoUpdateCheck(trigger) : offerManualUpdate(await checkForManualUpdate(false, trigger));
  setTimeout(check, own ? 0 : FIRST_MANUAL_CHECK_MS, 'startup').unref();
  setInterval(check, SIX_HOURS_MS, 'interval').unref();
}

/** Installs a prepared update, as the last step of quitting. */
export const installPreparedUpdate = async (): Promise<void> => (await updater)?.install();
