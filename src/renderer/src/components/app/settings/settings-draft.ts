import { useState } from 'react';
import { toast } from 'sonner';
import type { UserPreferences } from '#shared/types/preferences';
import { useOnOpen } from '../../../hooks/useOnOpen';
import { toastFailure } from '../../../lib/failure-text';
import * as setters from '../../../lib/preference-setters';
import { isSameData } from '../../../lib/same-data';
import { useTranslation } from '../../../locales/useTranslation';
import {
  type PreferencesMirror,
  useUserPreferencesGlobalStore,
} from '../../../stores/useUserPreferencesGlobalStore';
import { useTheme } from '../../ui/theme/ThemeProvider';
import type { Theme } from '../../ui/theme/themes';

/** The settings that apply when the user saves. All others in the dialog apply at once. */
export interface AppSettings
  extends Pick<
    UserPreferences,
    | 'defaultServerDirectory'
    | 'closeBehavior'
    | 'analyticsEnabled'
    | 'discordPresenceEnabled'
    | 'discordShowServers'
    | 'discordShowSiteLink'
    | 'updateChannel'
    | 'openOnStartup'
    | 'autoUpdatesEnabled'
  > {
  readonly theme: Theme;
}

type Savers = {
  readonly [Key in keyof AppSettings]-?: (value: NonNullable<AppSettings[Key]>) => Promise<void>;
};

/** How each setting is saved, in this order. The theme comes first, because saving it cannot fail. */
const saversWith = (setTheme: (theme: Theme) => void): Savers => ({
  theme: async (theme) => setTheme(theme),
  defaultServerDirectory: setters.setDefaultServerDirectory,
  closeBehavior: setters.setCloseBehavior,
  analyticsEnabled: setters.setAnalyticsEnabled,
  discordPresenceEnabled: setters.setDiscordPresenceEnabled,
  discordShowServers: setters.setDiscordShowServers,
  discordShowSiteLink: setters.setDiscordShowSiteLink,
  updateChannel: setters.setUpdateChannel,
  openOnStartup: setters.setOpenOnStartup,
  autoUpdatesEnabled: setters.setAutoUpdatesEnabled,
});

const storedSettings = (preferences: PreferencesMirror, theme: Theme): AppSettings => ({
  theme,
  defaultServerDirectory: preferences.defaultServerDirectory,
  closeBehavior: preferences.closeBehavior,
  analyticsEnabled: preferences.analyticsEnabled,
  discordPresenceEnabled: preferences.discordPresenceEnabled ?? true,
  discordShowServers: preferences.discordShowServers ?? true,
  discordShowSiteLink: preferences.discordShowSiteLink ?? true,
  updateChannel: preferences.updateChannel ?? 'latest',
  openOnStartup: preferences.openOnStartup,
  autoUpdatesEnabled: preferences.autoUpdatesEnabled,
});

/** The edits that differ from the stored values: a switch turned on and off again needs no saving. */
export const changesOf = (edits: Partial<AppSettings>, stored: AppSettings): Partial<AppSettings> =>
  Object.fromEntries(
    Object.entries(edits).filter(([key, value]) => !isSameData(value, stored[key as keyof AppSettings])),
  );

/** Saves one setting after the other, and stops at the first failure. */
export async function saveChanges(
  changes: Partial<AppSettings>,
  setTheme: (theme: Theme) => void,
): Promise<void> {
  const savers = saversWith(setTheme) as Readonly<Record<string, (value: unknown) => Promise<void>>>;
  for (const [key, save] of Object.entries(savers)) {
    const value = changes[key as keyof AppSettings];
    if (value !== undefined) await save(value);
  }
}

export interface SettingsDraft {
  /** The values with the user's edits. */
  readonly values: AppSettings;
  /** The values in effect. */
  readonly stored: AppSettings;
  readonly isChanged: (...keys: readonly (keyof AppSettings)[]) => boolean;
  readonly hasChanges: boolean;
  /** Disables editing while saving. */
  readonly isSaving: boolean;
  readonly edit: (edits: Partial<AppSettings>) => void;
  readonly discard: () => void;
  readonly save: () => Promise<void>;
}

/** The user's unsaved edits of the settings. Each opening of the dialog starts without edits. */
export function useSettingsDraft(isOpen: boolean): SettingsDraft {
  const { t } = useTranslation('settings');
  const { theme, setTheme } = useTheme();
  const preferences = useUserPreferencesGlobalStore();
  const [edits, setEdits] = useState<Partial<AppSettings>>({});
  const [isSaving, setIsSaving] = useState(false);
  useOnOpen(isOpen, () => setEdits({}));

  const stored = storedSettings(preferences, theme);
  const changes = changesOf(edits, stored);
  const hasChanges = Object.keys(changes).length > 0;

  const save = async () => {
    if (!hasChanges || isSaving) return;
    setIsSaving(true);
    try {
      await saveChanges(changes, setTheme);
      setEdits({});
      toast.success(t('common.settingsSaved'), { description: t('common.settingsSavedDescription') });
    } catch (error) {
      console.error('Failed to save settings:', error);
      toastFailure(t('common.failedToSaveSettings'), error);
    }
    setIsSaving(false);
  };

  return {
    values: { ...stored, ...changes },
    stored,
    isChanged: (...keys) => keys.some((key) => key in changes),
    hasChanges,
    isSaving,
    edit: (edited) => setEdits((before) => ({ ...before, ...edited })),
    discard: () => setEdits({}),
    save,
  };
}
