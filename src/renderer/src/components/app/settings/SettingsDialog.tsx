/*
 * Puts all settings into one dialog around a single draft, which the index, the sections, the
 * footer buttons and the save key share. Sections edit the draft, and the footer saves or discards
 * it as a whole. Language and the tunnel account are exceptions that take effect without it. The
 * index and the sections appear only once the preferences are ready, and both use the same list
 * element for scrolling.
 */
import { TriangleAlert } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { LANGUAGES } from '#shared/texts/languages';
import { usePreferencesState } from '../../../hooks/usePreferencesState';
import { useStableCallback } from '../../../hooks/useStableCallback';
import { useUnsavedChanges } from '../../../hooks/useUnsavedChanges';
import { cx } from '../../../lib/cx';
import { isMacPlatform } from '../../../lib/platform';
import { setLanguage } from '../../../lib/preference-setters';
import { changeLanguage } from '../../../locales/i18n';
import { useTranslation } from '../../../locales/useTranslation';
import { Button } from '../../ui/Button';
import { Dialog } from '../../ui/Dialog';
import { FailedState } from '../../ui/FailedState';
import { LoadingState } from '../../ui/LoadingState';
import { ScrollArea } from '../../ui/ScrollArea';
import { Select } from '../../ui/Select';
import { SettingRow } from '../../ui/SettingRow';
import { AboutSection } from './AboutSection';
import { BehaviorSection } from './BehaviorSection';
import { DirectoryRow } from './DirectoryRow';
import { DiscordSection } from './DiscordSection';
import { PlayitSection } from './PlayitSection';
import { PrivacySection } from './PrivacySection';
import { SettingsGroup } from './SettingsGroup';
import { SettingsIndex, type SettingsSection } from './SettingsIndex';
import { type SettingsDraft, useSettingsDraft } from './settings-draft';
import { ThemePicker } from './ThemePicker';
import { UpdatesSection } from './UpdatesSection';

/**
 * The languages do not change at run time, so the options are built once, in the order of their
 * table.
 */
const LANGUAGE_OPTIONS = Object.entries(LANGUAGES).map(([value, label]) => ({ value, label }));

interface Props {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The application's settings. Closing the dialog discards unsaved changes. */
export function SettingsDialog({ open, onOpenChange }: Props) {
  const { t } = useTranslation('settings');
  const { state, retry } = usePreferencesState();
  // Gets the open state because the draft's life is tied to the dialog: closing it drops what was
  // not saved.
  const draft = useSettingsDraft(open);
  // Filled by the scroll area and read by the index. It is null until the sections are on screen.
  const list = useRef<HTMLDivElement>(null);
  // Called on every render, even while closed, as hooks require; the open state is checked inside.
  useSaveKey(open, draft);
  // For the discard button only. The save button shows its loading state during a save instead.
  const isDisabled = !draft.hasChanges || draft.isSaving;
  // A running save still counts as unsaved, because it can fail. A closed dialog never does.
  useUnsavedChanges(open && (draft.hasChanges || draft.isSaving));

  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('dialog.title')}
      description={t('dialog.description')}
      width="wide"
      height={674}
      fills
      side={state === 'ready' && <SettingsIndex draft={draft} list={list} />}
      footerNote={
        draft.hasChanges && (
          <p role="status" className="flex items-center gap-2 font-medium text-starting">
            <TriangleAlert aria-hidden className="size-4 shrink-0" />
            <span className="truncate">{t('common.unsavedChanges')}</span>
          </p>
        )
      }
      footer={
        <>
          <Button variant="quiet" disabled={isDisabled} onClick={draft.discard}>
            {t('common.discard')}
          </Button>
          <Button variant="main" disabled={!draft.hasChanges} loading={draft.isSaving} onClick={draft.save}>
            {t(draft.isSaving ? 'common.saving' : 'dialog.saveSettings')}
          </Button>
        </>
      }
    >
      {state === 'loading' && <LoadingState className="flex-1" />}
      {state === 'failed' && (
        <FailedState
          className="flex-1"
          title={t('dialog.unavailable.title')}
          description={t('dialog.unavailable.description')}
          onRetry={retry}
        />
      )}
      {state === 'ready' && (
        <ScrollArea fade viewportRef={list} className="-mx-5 -mt-5 min-h-0 flex-1">
          <Sections draft={draft} />
        </ScrollArea>
      )}
    </Dialog>
  );
}

/** Ctrl+S saves. The shortcuts of the screen behind the dialog are off meanwhile. */
function useSaveKey(isOpen: boolean, { save }: SettingsDraft): void {
  // Keeps one identity across renders while calling the latest save, so the listener is not
  // removed and added again with every edit of the draft.
  const newest = useStableCallback(save);
  useEffect(() => {
    if (!isOpen) return;
    const onKeyDown = (event: KeyboardEvent) => {
      // Command on a Mac, Ctrl elsewhere.
      const isPrimary = isMacPlatform() ? event.metaKey : event.ctrlKey;
      // Other combinations such as Ctrl+Shift+S pass through. Lowercasing the key lets the
      // shortcut work with Caps Lock on, when the key arrives as S.
      if (!isPrimary || event.altKey || event.shiftKey || event.key.toLowerCase() !== 's') return;
      // Keeps the key from triggering the browser's own save action.
      event.preventDefault();
      void newest();
    };
    addEventListener('keydown', onKeyDown);
    // Runs on closing and on unmounting, so the key saves only while the dialog is open.
    return () => removeEventListener('keydown', onKeyDown);
  }, [isOpen, newest]);
}

/**
 * The order on the page. Theme, language and folder share one frame, so each of them is a scroll
 * target inside the group, while the other targets wrap a whole section.
 */
function Sections({ draft }: { readonly draft: SettingsDraft }) {
  const { t, language } = useTranslation('settings');
  // Switches the texts right away and stores the choice separately, with neither call waiting for
  // the other. The draft is not involved, so this row has no changed mark and discarding does not
  // bring the old language back.
  const chooseLanguage = (chosen: string) => {
    void changeLanguage(chosen);
    void setLanguage(chosen);
  };
  return (
    <div className="relative flex flex-col gap-5 p-5">
      <ScrollTarget section="behavior">
        <BehaviorSection draft={draft} />
      </ScrollTarget>
      <ScrollTarget section="updates">
        <UpdatesSection draft={draft} />
      </ScrollTarget>
      <SettingsGroup>
        <ScrollTarget section="theme" isRow>
          <SettingRow label={t('theme.title')} changed={draft.isChanged('theme')}>
            <ThemePicker
              value={draft.values.theme}
              onValueChange={(theme) => draft.edit({ theme })}
              disabled={draft.isSaving}
            />
          </SettingRow>
        </ScrollTarget>
        <ScrollTarget section="language" isRow>
          <SettingRow label={t('common.language')}>
            <Select
              value={language}
              onValueChange={chooseLanguage}
              options={LANGUAGE_OPTIONS}
              placeholder={language}
              className="w-48! shrink-0"
            />
          </SettingRow>
        </ScrollTarget>
        <ScrollTarget section="directory" isRow>
          <DirectoryRow draft={draft} />
        </ScrollTarget>
      </SettingsGroup>
      <ScrollTarget section="playit">
        <PlayitSection />
      </ScrollTarget>
      <ScrollTarget section="discord">
        <DiscordSection draft={draft} />
      </ScrollTarget>
      <ScrollTarget section="privacy">
        <PrivacySection draft={draft} />
      </ScrollTarget>
      <ScrollTarget section="about">
        <AboutSection />
      </ScrollTarget>
    </div>
  );
}

/**
 * The section name ends up in the data-section attribute. Its type comes from the index, so a name
 * the index does not know fails type checking.
 */
interface ScrollTargetProps {
  readonly section: SettingsSection;
  /** One of several sections in the same frame. */
  readonly isRow?: boolean;
  /**
   * Wrapped in a plain div, so the sections need not know that they can be scrolled to.
   */
  readonly children: ReactNode;
}

/** A section that the index can scroll to. */
const ScrollTarget = ({ section, isRow, children }: ScrollTargetProps) => (
  <div data-section={section} className={cx('scroll-mt-5', isRow && 'not-last:border-b')}>
    {children}
  </div>
);
