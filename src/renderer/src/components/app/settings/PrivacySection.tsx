/*
 * Offers the switch for analytics with a link to the privacy policy in its description. The switch
 * edits the shared settings draft, so the choice waits for the dialog's save like the other draft
 * values.
 */
import { openProductPage } from '../../../lib/product-pages';
import { useTranslation } from '../../../locales/useTranslation';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { SettingsGroup, withoutColon } from './SettingsGroup';
import type { SettingsDraft } from './settings-draft';

/**
 * The link is a button because openProductPage opens the page. It stays usable during a save, when
 * only the switch is locked.
 */
export function PrivacySection({ draft }: { readonly draft: SettingsDraft }) {
  const { t } = useTranslation('settings');
  return (
    <SettingsGroup title={t('privacy.title')}>
      <SettingRow
        label={withoutColon(t('privacy.analyticsEnabled'))}
        description={
          <button
            type="button"
            onClick={() => openProductPage('website', '/privacy-policy')}
            className="rounded-sm text-accent hover:underline"
          >
            {t('privacy.viewPolicy')}
          </button>
        }
        changed={draft.isChanged('analyticsEnabled')}
      >
        <Switch
          checked={draft.values.analyticsEnabled}
          onCheckedChange={(analyticsEnabled) => draft.edit({ analyticsEnabled })}
          disabled={draft.isSaving}
        />
      </SettingRow>
    </SettingsGroup>
  );
}
