/*
 * A button that asks the host for an update check and turns the answer into at most one toast. The
 * order of the tests matters: failure first, then no update, then the state of the download.
 */
import { RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { appVersion } from '../../../lib/branding';
import { failureText } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';

/** Checks for updates now. A version that the user has to install opens its own dialog. */
export function UpdateCheckButton() {
  const { t } = useTranslation('settings');
  const [isChecking, setIsChecking] = useState(false);

  const check = async () => {
    setIsChecking(true);
    try {
      const answer = await host().checkForUpdates();
      // Used only in the messages about an available version; an answer without one leaves the
      // placeholder empty.
      const version = answer.latestVersion ?? '';
      // Tested before hasUpdate, so that a failed check is not announced as being up to date.
      if (answer.error || answer.failure) {
        toast.error(t('about.updateCheckFailed', { error: failureText(answer) }));
      } else if (!answer.hasUpdate) {
        toast.info(t('about.upToDate', { version: answer.currentVersion || appVersion }));
      } else if (answer.updateState !== 'ready') {
        // The host itself reports a downloaded version and its installation.
        const isLoading = answer.updateState === 'downloading';
        toast.success(
          t(isLoading ? 'about.updateAvailableDownloading' : 'about.updateAvailable', { version }),
        );
      }
    } catch (error) {
      // Reached when the call itself rejects; a failure that the host reports in its answer is
      // handled above.
      toast.error(t('about.failedToCheckForUpdates', { error: failureText(error) }));
    }
    // Runs after each outcome, since the catch block swallows the error.
    setIsChecking(false);
  };

  return (
    <Button loading={isChecking} onClick={() => void check()}>
      <RefreshCw aria-hidden />
      {t(isChecking ? 'about.checkingForUpdates' : 'about.checkForUpdates')}
    </Button>
  );
}
