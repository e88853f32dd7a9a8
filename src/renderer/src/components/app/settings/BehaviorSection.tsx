/*
 * Edits two values of the shared settings draft: the close behavior as a group of cards and the
 * start with the computer as a switch. Each control reads from the draft and writes back only its
 * own key, so a choice becomes permanent through the draft's save and not here. Both are locked
 * while a save is running.
 */
import { useTranslation } from '../../../locales/useTranslation';
import { CardRadioGroup } from '../../ui/CardRadioGroup';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { useCloseOptions } from '../useCloseOptions';
import { useHasTray } from '../useHasTray';
import { SettingsGroup, withoutColon } from './SettingsGroup';
import type { SettingsDraft } from './settings-draft';

/** What closing the window does, and whether the application starts with the computer. */
export function BehaviorSection({ draft }: { readonly draft: SettingsDraft }) {
  const { t } = useTranslation('settings');
  // In this component the tray only selects the description under the startup switch; the switch
  // itself can be used with or without one.
  const hasTray = useHasTray();
  return (
    <div className="flex flex-col gap-2">
      <h3 className="text-xs font-medium text-muted">{t('appBehavior.title')}</h3>
      <CardRadioGroup
        label={t('appBehavior.onClose')}
        value={draft.values.closeBehavior}
        onValueChange={(closeBehavior) => draft.edit({ closeBehavior })}
        options={useCloseOptions()}
        disabled={draft.isSaving}
        className="grid! min-[52rem]:grid-cols-2"
      />
      <SettingsGroup>
        <SettingRow
          label={withoutColon(t('appBehavior.openOnStartup'))}
          description={t(
            hasTray ? 'appBehavior.openOnStartupDescription' : 'appBehavior.openOnStartupWithoutTray',
          )}
          changed={draft.isChanged('openOnStartup')}
        >
          <Switch
            checked={draft.values.openOnStartup}
            onCheckedChange={(openOnStartup) => draft.edit({ openOnStartup })}
            disabled={draft.isSaving}
          />
        </SettingRow>
      </SettingsGroup>
    </div>
  );
}
