/*
 * Compares the running version with the one that the "latest" feed names, and turns the outcome
 * into a plain result: up to date, an update with its command and download address, or an error.
 * The installation is looked up first, because the package manager found from it goes into each
 * analytics event and selects the update command.
 */
import { gt as isNewer } from 'semver';
import { messageOf } from '#node/errors';
import { refusalOf } from '#node/failure';
import { services } from '#node/services';
import type { ManualUpdateCheckResult, UpdateInfo } from '#shared/types/contract/app/updates';
import { application } from '../../../application';
import { analyticsService } from '../analytics';
import { feedUrl, readFeed } from './feed';
import { detectPackageManager, findInstallation, getUpdateCommandForManager } from './installation';
import type { Trigger } from './updater';

/** Checks for a newer version that the user installs by hand. Never fails. */
export async function checkForManualUpdate(
  force = false,
  trigger: Trigger = 'user_initiated',
): Promise<ManualUpdateCheckResult> {
  const { version: currentVersion } = application;
  const { installation } = await findInstallation();
  const manager = detectPackageManager(process.platform, process.env, installation);
  const track = (event: string, properties: object) =>
    void analyticsService.track(event, {
      check_type: 'manual',
      trigger,
      package_manager: manager,
      ...properties,
    });
  // Declared outside the try so that the failure event can name the address; it is still undefined
  // there if feedUrl itself throws.
  let feed_url: string | undefined;
  try {
    feed_url = feedUrl('latest');
    track('app_update_check_started', { feed_url });
    const { version: latestVersion, releaseDate } = await readFeed('latest');
    // Strictly newer: 2.0.0 against 2.0.0 gives false. A version that semver cannot parse throws,
    // and ends in the catch below.
    const hasNewer = isNewer(latestVersion, currentVersion);
    const versions = { currentVersion, latestVersion };
    if (!hasNewer && !force) {
      track('app_update_not_available', { current_version: currentVersion });
      return { hasUpdate: false, isUpToDate: true, ...versions };
    }
    track('app_update_available', {
      latest_version: latestVersion,
      current_version: currentVersion,
      release_date: releaseDate,
    });
    const updateInfo: UpdateInfo = {
      ...versions,
      ...(releaseDate ? { releaseDate } : {}),
      platform: process.platform,
      detectedManager: manager,
      updateCommand: getUpdateCommandForManager(manager),
      downloadUrl: `https://${services().webDomain}/download`,
    };
    // With force, both flags can be true: running 2.0.0 with 2.0.0 in the feed still returns full
    // update details.
    return { hasUpdate: true, isUpToDate: !hasNewer, ...versions, updateInfo };
  } catch (error) {
    track('app_update_check_failed', { feed_url, error_message: messageOf(error) });
    const { error: reason, failure } = refusalOf(error);
    return {
      hasUpdate: false,
      isUpToDate: false,
      currentVersion,
      error: reason || 'Unknown network error',
      failure,
    };
  }
}
