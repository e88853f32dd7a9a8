/*
 * New versions of the application. Where it can renew itself, it brings them and changes places with them when it is
 * closed; elsewhere it tells the user how. The order of the steps stands in `src/main/roads/update.ts`.
 */
import { watchFile } from 'node:fs';
import { messageOf } from '#node/errors';
import { FailureError, refusalOf } from '#node/failure';
import { services } from '#node/services';
import type { ManualUpdateCheckResult } from '#shared/types/contract/app/updates';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { application } from '../../../application';
import { handle } from '../../../channels';
import { sendToRenderer } from '../broadcast';
import { findInstallation, installedVersion } from './installation';
import { checkForManualUpdate } from './manual-check';
import { renewalOf } from './renewal';
import { type Trigger, Updater, type UpdaterParts } from './updater';

export { checkOrigin, downloadUpdate, prepareUpdate, type Update, type UpdaterParts } from './updater';

const SIX_HOURS_MS = 6 * 60 * 60 * 1000;
const FIRST_MANUAL_CHECK_MS = 10_000;
/** How often the start program is looked at, which a package manager replaces. */
const WATCH_MS = 5000;

/** Undefined where somebody else renews the application. */
let updater: Promise<Updater | undefined> = Promise.resolve(undefined);

/** Tells the user when the package manager has put another version in the place of this one. */
async function tellOfInstalled(): Promise<string | undefined> {
  const version = await installedVersion();
  if (!version || version === application.version) return undefined;
  sendToRenderer('UPDATE_DOWNLOADED', { version, installs: 'done' });
  return version;
}

async function offerByHand({ hasUpdate, updateInfo }: ManualUpdateCheckResult): Promise<void> {
  if (!hasUpdate || !updateInfo || updateInfo.latestVersion === (await tellOfInstalled())) return;
  sendToRenderer('UPDATE_AVAILABLE_MANUAL', updateInfo);
}

export function registerUpdateHandlers(parts: UpdaterParts): void {
  updater = findInstallation().then((installed) => {
    // Without the makers' key, nobody could tell their versions from others': the user fetches them from their site.
    const renewal = services().updates.signingKey ? renewalOf(installed) : undefined;
    return renewal && new Updater(renewal, parts);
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
    await offerByHand(result);
    return result;
  });
  handle('CHECK_FOR_APP_UPDATES', async () => {
    const own = await updater;
    if (own) return own.checkForUser();
    const result = await checkForManualUpdate();
    await offerByHand(result);
    const { updateInfo, ...answer } = result;
    return { type: 'manual', ...answer };
  });
}

/** Looks for new versions from now on. A checkout is renewed by its developer. */
export async function followUpdates(): Promise<void> {
  if (!application.isPackaged) return;
  const own = await updater;
  await own
    ?.takeUp()
    .catch((error) => console.warn('[Updates] What an earlier update left stays:', messageOf(error)));
  const watched = { interval: WATCH_MS, persistent: false };
  if (!own) watchFile(application.launcher, watched, () => void tellOfInstalled());
  if (!services().updates.feed) return;
  const check = async (trigger: Trigger) =>
    own ? own.runAutoUpdateCheck(trigger) : offerByHand(await checkForManualUpdate(false, trigger));
  setTimeout(check, own ? 0 : FIRST_MANUAL_CHECK_MS, 'startup').unref();
  setInterval(check, SIX_HOURS_MS, 'interval').unref();
}

/** The last step of closing the application: a version that lies ready takes its place. */
export const installWaitingUpdate = async (): Promise<void> => (await updater)?.install();
