/*
 * Builds its switches from pairs of a draft key and a text key, so every row reads, marks and
 * edits its value in the same way.
 */
import { useTranslation } from '../../../locales/useTranslation';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { SettingsGroup, withoutColon } from './SettingsGroup';
import type { SettingsDraft } from './settings-draft';

const DETAILS = [
  ['discordShowServers', 'discord.showServerStatus'],
  ['discordShowSiteLink', 'discord.showWebsiteLink'],
] as const;

/** What friends on Discord can see. The detailed settings keep their values while sharing is off. */
export function DiscordSection({ draft }: { readonly draft: SettingsDraft }) {
  const { t } = useTranslation('settings');
  const isShown = draft.values.discordPresenceEnabled;
  // One row while sharing is off, three while it is on. Hiding the details only removes their
  // rows; their draft values are not touched.
  const rows = [['discordPresenceEnabled', 'discord.activityEnabled'] as const, ...(isShown ? DETAILS : [])];
  return (
    <SettingsGroup title={t('discord.title')}>
      {rows.map(([key, label]) => (
        <SettingRow key={key} label={withoutColon(t(label))} changed={draft.isChanged(key)}>
          <Switch
            checked={draft.values[key]}
            onCheckedChange={(isOn) => draft.edit({ [key]: isOn })}
            disabled={draft.isSaving}
          />
        </SettingRow>
      ))}
    </SettingsGroup>
  );
}
