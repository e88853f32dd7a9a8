/*
 * Renders a settings row with an on/off switch and a link to the privacy policy. Data goes round
 * in one direction: the switch sends the requested value to the host, and the preferences store
 * supplies the value that is shown. Neither handler waits for its result, and a failed save is
 * swallowed without a message.
 */
import { host } from '../../../../lib/host';
import { openPage } from '../../../../lib/open-page';
import { services } from '../../../../lib/services';
import { useTranslation } from '../../../../locales/useTranslation';
import { useUserPreferencesSelector } from '../../../../stores/useUserPreferencesGlobalStore';
import { SettingRow } from '../../../ui/SettingRow';
import { Switch } from '../../../ui/Switch';

const PRIVACY_POLICY = `https://${services.webDomain}/privacy-policy`;

/** Shows the stored preference, so it changes only after the host has saved it. */
export function AnalyticsToggle() {
  const { t } = useTranslation('common');
  // No local copy is kept, so a failed save needs no rollback: the switch has never left the
  // stored value.
  const isOn = useUserPreferencesSelector((preferences) => preferences.analyticsEnabled);
  return (
    <SettingRow
      label={t('common.analytics.allowTracking')}
      description={
        <>
          {t('common.analytics.description')}{' '}
          <button
            type="button"
            onClick={() => void openPage(PRIVACY_POLICY)}
            className="rounded-sm text-accent hover:underline"
          >
            {t('common.analytics.privacyPolicy')}
          </button>
        </>
      }
    >
      <Switch
        checked={isOn}
        onCheckedChange={(isEnabled) =>
          void host()
            .analytics.setAnalyticsEnabled(isEnabled)
            .catch(() => {})
        }
      />
    </SettingRow>
  );
}
