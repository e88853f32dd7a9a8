import { Keyboard } from 'lucide-react';
import type { ReactNode } from 'react';
import { usePreferencesState } from '../../../hooks/usePreferencesState';
import { APP_BRANDING, appVersion } from '../../../lib/branding';
import { toastFailure } from '../../../lib/failure-text';
import { setCloseBehavior, setLanguage, setOpenOnStartup } from '../../../lib/preference-setters';
import { changeLanguage, SUPPORTED_LANGUAGES } from '../../../locales/i18n';
import { useTranslation } from '../../../locales/useTranslation';
import { useShortcutsStore } from '../../../stores/useShortcutsStore';
import { useUserPreferencesSelector } from '../../../stores/useUserPreferencesGlobalStore';
import { Button } from '../../ui/Button';
import { CardRadioGroup } from '../../ui/CardRadioGroup';
import { Dialog } from '../../ui/Dialog';
import { FailedState } from '../../ui/FailedState';
import { Field } from '../../ui/Field';
import { LoadingState } from '../../ui/LoadingState';
import { Select } from '../../ui/Select';
import { SettingRow } from '../../ui/SettingRow';
import { Switch } from '../../ui/Switch';
import { useCloseOptions } from '../useCloseOptions';
import { useHasTray } from '../useHasTray';
import { ServerFolderInput } from './ServerFolderInput';
import { ThemePicker } from './ThemePicker';

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

export function SettingsDialog({ open, onOpenChange }: Props) {
  const { t } = useTranslation('settings');
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('dialog.title')}
      description={t('dialog.description')}
      footerNote={
        <p className="text-xs text-muted">
          {APP_BRANDING.NAME} v{appVersion}
        </p>
      }
      footer={
        <Button variant="quiet" onClick={() => useShortcutsStore.getState().setReferenceModalOpen(true)}>
          <Keyboard aria-hidden />
          {t('about.keyboardShortcuts')}
        </Button>
      }
    >
      <Settings />
    </Dialog>
  );
}

function Settings() {
  const { t, language } = useTranslation('settings');
  const { state, retry } = usePreferencesState();
  const closeOptions = useCloseOptions();
  const hasTray = useHasTray();
  const closeBehavior = useUserPreferencesSelector((preferences) => preferences.closeBehavior);
  const openOnStartup = useUserPreferencesSelector((preferences) => preferences.openOnStartup);

  /** Says why when the host refuses; true when it did not. */
  const save = async (saving: Promise<void>): Promise<boolean> => {
    try {
      await saving;
      return true;
    } catch (error) {
      toastFailure(t('common.failedToSaveSettings'), error);
      return false;
    }
  };

  const chooseLanguage = (chosen: string) => {
    void changeLanguage(chosen);
    void setLanguage(chosen);
  };

  if (state === 'loading') return <LoadingState className="h-80" />;
  if (state === 'failed') {
    return (
      <FailedState
        className="h-80"
        title={t('dialog.unavailable.title')}
        description={t('dialog.unavailable.description')}
        onRetry={retry}
      />
    );
  }
  return (
    <div className="flex flex-col gap-6">
      <Section title={t('appBehavior.title')}>
        <CardRadioGroup
          label={t('appBehavior.onClose')}
          value={closeBehavior}
          onValueChange={(behavior) => void save(setCloseBehavior(behavior))}
          options={closeOptions}
        />
        <div className="rounded-xl border border-line-strong">
          <SettingRow
            label={asRowLabel(t('appBehavior.openOnStartup'))}
            description={t(
              hasTray ? 'appBehavior.openOnStartupDescription' : 'appBehavior.openOnStartupWithoutTray',
            )}
          >
            <Switch
              checked={openOnStartup}
              onCheckedChange={(enabled) => void save(setOpenOnStartup(enabled))}
            />
          </SettingRow>
        </div>
      </Section>
      <Section title={t('theme.title')}>
        <ThemePicker />
      </Section>
      <Section title={t('common.language')}>
        <Select
          label={t('common.language')}
          value={language}
          onValueChange={chooseLanguage}
          options={SUPPORTED_LANGUAGES}
        />
      </Section>
      <Section title={t('defaultDirectories.title')}>
        <Field label={t('defaultDirectories.serversDirectory')}>
          <ServerFolderInput save={save} />
        </Field>
      </Section>
    </div>
  );
}

/** The texts are written for a form, where a colon leads to the field; before a switch it leads nowhere. */
const asRowLabel = (text: string): string => text.replace(/:$/, '');

function Section({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section className="flex flex-col gap-2">
      <h3 className="text-xs font-medium text-muted">{title}</h3>
      {children}
    </section>
  );
}
