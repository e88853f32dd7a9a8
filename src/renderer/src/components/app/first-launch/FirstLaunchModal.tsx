/*
 * Shows a dialog for as long as the stored preference `initialSetupCompleted` is exactly false,
 * and writes the user's answers back to the preferences. The two switches live in local state,
 * filled from the stored values by `useOnOpen`, and reach the preferences only through `accept`
 * and `saveAnswers`. The theme goes another way: `FirstTheme` hands each choice straight to
 * `setTheme`, so it does not wait for the accept button.
 */
import { useState } from 'react';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { toastFailure } from '../../../lib/failure-text';
import { host } from '../../../lib/host';
import * as setters from '../../../lib/preference-setters';
import { openProductPage } from '../../../lib/product-pages';
import { quitApplication } from '../../../lib/quit-application';
import { useTranslation } from '../../../locales/useTranslation';
import { acceptKnownPolicyUpdates } from '../../../stores/useNoticeStore';
import { useUserPreferencesSelector } from '../../../stores/useUserPreferencesGlobalStore';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { useTheme } from '../../ui/theme/ThemeProvider';
import { FirstTheme } from './FirstTheme';

/**
 * Stores the answers in order. A failure stops here and lets the user retry; the last answer closes the
 * dialog.
 */
async function saveAnswers(analytics: boolean, discord: boolean): Promise<void> {
  // Each step is awaited before the next one starts, so a rejection here leaves the later
  // preferences untouched. A retry runs the whole sequence again from this line.
  await setters.setAnalyticsEnabled(analytics);
  await setters.setDiscordPresenceEnabled(discord);
  await acceptKnownPolicyUpdates();
  // `initialSetupCompleted` must stay the last key. `Object.entries` gives string keys in the
  // order they were written, so the loop stores `installedAt` first and marks the setup as
  // completed only when that has succeeded.
  const answers = { installedAt: new Date().toISOString(), initialSetupCompleted: true };
  for (const [key, value] of Object.entries(answers)) {
    const answer = await host().setUserPreference(key, value);
    // `setUserPreference` reports a failure in its answer, so the answer itself is thrown to end
    // the loop and reach the `catch` in `accept`.
    if (!answer.success) throw answer;
  }
}

/** Asks new users once for a theme, and for their consent to usage statistics and the Discord status. */
export function FirstLaunchModal() {
  const { t } = useTranslation('setup');
  const { theme, setTheme } = useTheme();
  // The comparison with false is strict: a preference that is undefined does not open the dialog.
  const isDue = useUserPreferencesSelector((preferences) => preferences.initialSetupCompleted === false);
  const storedAnalytics = useUserPreferencesSelector((preferences) => preferences.analyticsEnabled);
  const storedDiscord = useUserPreferencesSelector((preferences) => preferences.discordPresenceEnabled);
  const [analytics, setAnalytics] = useState(true);
  const [discord, setDiscord] = useState(true);
  const [isSaving, setIsSaving] = useState(false);
  // The states above start before the stored values are taken over, so they are set again here. A
  // missing Discord preference counts as on, while a stored false stays false.
  useOnOpen(isDue, () => {
    setAnalytics(storedAnalytics);
    setDiscord(storedDiscord ?? true);
  });

  // The `catch` swallows the error after showing it, so the last line runs after success and
  // failure alike and the switches and the button become usable again.
  const accept = async () => {
    setIsSaving(true);
    try {
      await saveAnswers(analytics, discord);
    } catch (error) {
      toastFailure(t('common.failedToSaveSettings'), error);
    }
    setIsSaving(false);
  };
  const page = (path: string, text: string) => (
    <button
      type="button"
      onClick={() => openProductPage('website', path)}
      className="inline rounded-sm text-accent hover:underline"
    >
      {text}
    </button>
  );

  return (
    <Dialog
      open={isDue}
      // Only the two buttons close this dialog.
      onOpenChange={() => {}}
      isPersistent
      title={t('firstLaunch.title')}
      description={t('firstLaunch.description')}
      footer={
        <>
          <Button variant="quiet" onClick={quitApplication}>
            {t('firstLaunch.exitApp')}
          </Button>
          <Button variant="main" loading={isSaving} onClick={() => void accept()}>
            {t('firstLaunch.acceptContinue')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <FirstTheme value={theme} onValueChange={setTheme} />
        <div className="rounded-xl border border-line-strong">
          <SettingRow label={t('firstLaunch.analytics')} description={t('firstLaunch.analyticsDesc')}>
            <Switch checked={analytics} onCheckedChange={setAnalytics} disabled={isSaving} />
          </SettingRow>
          <SettingRow label={t('firstLaunch.discord')} description={t('firstLaunch.discordDesc')}>
            <Switch checked={discord} onCheckedChange={setDiscord} disabled={isSaving} />
          </SettingRow>
        </div>
        <p className="text-xs text-muted">
          {t('firstLaunch.eulaAck')} {page('/eula', t('firstLaunch.eula'))},{' '}
          {page('/tos', t('firstLaunch.tos'))}, {t('firstLaunch.and')}{' '}
          {page('/privacy-policy', t('firstLaunch.privacy'))}.
        </p>
      </div>
    </Dialog>
  );
}
