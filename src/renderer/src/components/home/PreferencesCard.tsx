/*
 * Shows the preferences as rows whose controls save on change, without a common submit button. The
 * state from usePreferencesState decides what is drawn: a failure replaces the whole card with a
 * retry, and until the state is ready, skeletons stand in for the folder, closing and startup
 * controls. Theme and language do not wait for it. Current values come from the preferences store,
 * changes go out through the setters, and save reports a refused one.
 */
import type { ReactNode } from 'react';
import { toast } from 'sonner';
import type { CloseBehavior } from '#shared/types/preferences';
import { usePreferencesState } from '../../hooks/usePreferencesState';
import { setCloseBehavior, setLanguage, setOpenOnStartup } from '../../lib/preferenceSetters';
import { changeLanguage, SUPPORTED_LANGUAGES } from '../../locales/i18n';
import { useTranslation } from '../../locales/useTranslation';
import { useUserPreferencesSelector } from '../global-stores/useUserPreferencesGlobalStore';
import { Card } from '../ui/Card';
import { FailedState } from '../ui/FailedState';
import { Select } from '../ui/Select';
import { SettingRow } from '../ui/SettingRow';
import { Skeleton } from '../ui/Skeleton';
import { Switch } from '../ui/Switch';
import { ServerFolderInput } from './ServerFolderInput';
import { ThemePicker } from './ThemePicker';

/** The texts are written for a form, where a colon leads to the field; in a list of rows it leads nowhere. */
const asRowLabel = (text: string): string => text.replace(/:$/, '');

/** What the application knows about its user, each line changeable on the spot. */
export function PreferencesCard() {
  const { t, language } = useTranslation('settings');
  const { state, retry } = usePreferencesState();
  // These hooks stand before the early return for a failure, because React needs the same hooks in
  // the same order on every render.
  const closeBehavior = useUserPreferencesSelector((preferences) => preferences.closeBehavior);
  const openOnStartup = useUserPreferencesSelector((preferences) => preferences.openOnStartup);

  /** Says why when the host refuses; true when it did not. */
  const save = async (saving: Promise<void>): Promise<boolean> => {
    // The setter is already running when its promise arrives here, so this only waits for the
    // outcome. A refusal ends as false and not as a rejection, which lets the controls below drop
    // the result with void.
    try {
      // Without await, a rejection would bypass the catch block and no toast would appear.
      await saving;
      return true;
    } catch (error) {
      // Anything can be thrown in JavaScript, so a value that is not an Error is shown as text.
      const description = error instanceof Error ? error.message : String(error);
      toast.error(t('common.failedToSaveSettings'), { description });
      return false;
    }
  };

  const chooseLanguage = (chosen: string) => {
    // Neither call waits for the other. The language row shows what useTranslation reports, not a
    // value from the preferences store.
    void changeLanguage(chosen);
    void setLanguage(chosen);
  };

  if (state === 'failed') {
    return (
      <Card className="w-full">
        <FailedState
          title={t('dialog.unavailable.title')}
          description={t('dialog.unavailable.description')}
          onRetry={retry}
        />
      </Card>
    );
  }

  /** Until it is known, the control's place is held in its size. */
  const whenKnown = (size: string, control: ReactNode) =>
    state === 'ready' ? control : <Skeleton className={size} />;

  // An element passed to whenKnown is mounted only once it is returned, so ServerFolderInput does
  // not start before the preferences are ready. The sizes given there should follow the controls,
  // or the rows would jump when the skeletons go.
  return (
    <Card className="w-full">
      <SettingRow
        label={asRowLabel(t('defaultDirectories.serversDirectory'))}
        description={t('defaultDirectories.serversDirectoryDescription')}
      >
        {whenKnown('h-8 w-64', <ServerFolderInput save={save} />)}
      </SettingRow>
      <SettingRow
        label={asRowLabel(t('appBehavior.onClose'))}
        description={t('appBehavior.onCloseDescription')}
      >
        {whenKnown(
          'h-8 w-56',
          <Select<CloseBehavior>
            className="max-w-56"
            value={closeBehavior}
            placeholder={t('appBehavior.askOnClose')}
            onValueChange={(behavior) => void save(setCloseBehavior(behavior))}
            options={[
              { value: 'tray', label: t('appBehavior.closeToTray') },
              { value: 'quit', label: t('appBehavior.fullyQuit') },
            ]}
          />,
        )}
      </SettingRow>
      <SettingRow
        label={asRowLabel(t('appBehavior.openOnStartup'))}
        description={t('appBehavior.openOnStartupDescription')}
      >
        {whenKnown(
          'h-5 w-9',
          <Switch
            checked={openOnStartup}
            onCheckedChange={(enabled) => void save(setOpenOnStartup(enabled))}
          />,
        )}
      </SettingRow>
      <SettingRow label={t('theme.title')}>
        <ThemePicker />
      </SettingRow>
      <SettingRow label={t('common.language')}>
        <Select
          className="max-w-56"
          value={language}
          onValueChange={chooseLanguage}
          options={SUPPORTED_LANGUAGES}
        />
      </SettingRow>
    </Card>
  );
}
