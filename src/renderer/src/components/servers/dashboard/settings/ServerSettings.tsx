/*
 * Builds the settings page around one session, which holds the unsaved changes and the running
 * writes while the cards read and change it through a context. New data from the host flows from
 * the two stores into the session, and the user's changes flow from `changeProperty` into it,
 * after a question if the value is risky. The save button, the shortcut and the question on
 * leaving share one guarded save, which can put a question about the version first. Cards for
 * properties wait until the properties have been read; the others don't depend on that.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { editionOf, serverKindOf } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { showSettingsSaved } from '../../../../hooks/show-settings-saved';
import { useRegisterShortcut } from '../../../../hooks/useRegisterShortcut';
import { cx } from '../../../../lib/cx';
import type { TabProps } from '../../../../lib/dashboard-tabs';
import { failureText, toastFailure } from '../../../../lib/failure-text';
import { t as text } from '../../../../locales/i18n';
import { useTranslation } from '../../../../locales/useTranslation';
import { useServerListStore } from '../../../../stores/useServerListStore';
import { useServerPropertiesStore } from '../../../../stores/useServerPropertiesStore';
import { Button } from '../../../ui/Button';
import { ChangedDot } from '../../../ui/ChangedDot';
import { LoadingState } from '../../../ui/LoadingState';
import { Notice } from '../../../ui/Notice';
import { TabPage } from '../../../ui/TabPage';
import { LeaveQuestion } from '../LeaveQuestion';
import { CopyServerCard } from './CopyServerCard';
import { DeleteServerCard } from './DeleteServerCard';
import { GroupLinks } from './GroupLinks';
import { PropertiesFileDialog } from './PropertiesFileDialog';
import { GameplayCard, PerformanceCard, SecurityCard } from './property-cards';
import { warningFor } from './property-fields';
import { SecurityQuestion } from './SecurityQuestion';
import { StartupCard } from './StartupCard';
import { isChanged } from './save';
import { changeWithLinkedProperties, SettingsContext } from './settings-context';
import { createSettingsSession, type SettingsSession } from './settings-session';
import { settingsOf } from './stored-settings';
import { useGuardedSave } from './useGuardedSave';
import { useHasMinWidth } from './useHasMinWidth';
import { usePropertiesReading } from './usePropertiesReading';
import { VersionCard } from './VersionCard';
import { writeSettings } from './write-settings';

/*
 * The cards are in two columns, or in one column in the order of their numbers. All are direct children of
 * one element, so that the focus follows the visible order. With two columns, the left cards float and the
 * right ones clear them.
 */
const COLUMNS =
  'flex flex-col [reading-flow:flex-visual] *:mb-3 -mb-3 @min-[736px]:flow-root @min-[736px]:[reading-flow:normal]';
/**
 * The two offsets form the gap: half of it is taken from the left column's width and half is added
 * to the right column's margin. In a container 800px wide with 16px per rem, the left cards are
 * 394px wide and the right ones start at 406px, which leaves 12px, the same as the space below
 * each card. All three constants must switch at the same container width.
 */
const LEFT = '@min-[736px]:float-left @min-[736px]:clear-left @min-[736px]:w-[calc(50%-0.375rem)]';
const RIGHT = '@min-[736px]:ml-[calc(50%+0.375rem)]';

/** The server's settings as last sent by the host. */
function storedSettingsOf(serverId: string) {
  // Reads both stores directly, without hooks, because it also runs in store subscriptions,
  // outside rendering. The result is undefined if the list no longer has the server; the
  // properties may be undefined if none are stored for it yet.
  const server = useServerListStore.getState().servers.find(({ id }) => id === serverId);
  return server && settingsOf(server, useServerPropertiesStore.getState().byServer.get(serverId));
}

/**
 * Starts from the stored settings, or from the given record if the store doesn't list the server.
 * The messages use the plain translation function, because the callbacks run after a save and not
 * during rendering.
 */
function beginSession(server: ServerRecord): SettingsSession {
  const { id } = server;
  return createSettingsSession(storedSettingsOf(id) ?? settingsOf(server), {
    write: (write) => writeSettings(id, write),
    onSaved: () =>
      showSettingsSaved(
        id,
        text('dashboard:serverSettings.settingsSaved'),
        text('dashboard:serverSettings.updated'),
      ),
    // The name of the failed write selects the message: "properties" has a text of its own, and
    // other writes share the general one.
    onFailed: ({ name }, problem) =>
      toastFailure(
        text(
          name === 'properties'
            ? 'dashboard:serverSettings.saveFailed'
            : 'dashboard:serverSettings.errorSaving',
        ),
        problem,
      ),
  });
}

/** Keeps the unsaved changes while the tab is open. */
function useSettingsSession(server: ServerRecord): SettingsSession {
  // The function given to `useState` runs for the first render only. A new server record on a
  // later render therefore keeps the same session, and with it the unsaved changes.
  const [session] = useState(() => beginSession(server));
  const { id } = server;
  useEffect(() => {
    // If the server has left the list, the session keeps the last settings it was given.
    const updateStored = () => {
      const settings = storedSettingsOf(id);
      if (settings) session.updateStored(settings);
    };
    // The stores may have changed between the first render and this effect, before the
    // subscriptions exist, so the session is brought up to date once here.
    updateStored();
    const ends = [
      useServerListStore.subscribe(updateStored),
      useServerPropertiesStore.subscribe(updateStored),
    ];
    // Ends both subscriptions, so that a closed tab's session gets no more updates.
    return () => {
      for (const end of ends) end();
    };
  }, [id, session]);
  return session;
}

/** The Settings tab: all settings of a server, with a common save button. */
export function ServerSettings({ server }: TabProps) {
  const { t } = useTranslation('dashboard');
  const session = useSettingsSession(server);
  const page = useRef<HTMLDivElement>(null);
  // Measures the page element and not the window, since the space for the tab is what decides
  // about the short forms in the toolbar.
  const isWide = useHasMinWidth(768, page);
  const [question, setQuestion] = useState<{ readonly key: string; readonly value: string }>();
  // Kept apart from `question`, so that closing the dialog doesn't remove its text while it fades
  // out.
  const [isAsking, setIsAsking] = useState(false);
  const edition = editionOf(server.serverType);
  // The selectors return booleans, so the page renders again when the answer flips and not with
  // each change in the session.
  const isUnsaved = useStore(session.store, ({ changes }) => isChanged(changes));
  const isSaving = useStore(session.store, ({ writes }) => writes.length > 0);
  const { save, question: versionQuestion } = useGuardedSave(server, session);
  useRegisterShortcut('settings.save', () => void save(), 'dashboard');

  // A stable function keeps the context value below stable too; it changes only with the session
  // or the edition.
  const changeProperty = useCallback(
    (key: string, value: string) => {
      // A change without a warning is applied at once. Otherwise it is just remembered, and the
      // session stays untouched until the user confirms.
      if (!warningFor(key, value)) return changeWithLinkedProperties({ session, edition }, key, value);
      setQuestion({ key, value });
      setIsAsking(true);
    },
    [session, edition],
  );
  // Without the memo, each render of the page would create a new context value and render all the
  // cards that use it.
  const context = useMemo(
    () => ({ server, edition, session, changeProperty }) as const,
    [server, edition, session, changeProperty],
  );
  const { serverType } = server;
  const reading = usePropertiesReading(server);

  // In one column, the order numbers mix the left and right cards: 1, 3 and 6 are on the left, 2,
  // 4, 5 and 7 on the right. The two-column layout isn't a flex container, so it ignores the
  // numbers and follows the order of the elements, in which the left cards come first. A new card
  // needs both a side and a number.
  return (
    <SettingsContext value={context}>
      <div ref={page} className="h-full">
        <TabPage
          title={t('serverSettings.title')}
          description={t('serverSettings.subtitle')}
          toolbar={isWide || reading.state !== 'known' ? undefined : <GroupLinks />}
          actions={
            <>
              {isUnsaved && <UnsavedWarning isShort={!isWide} onReset={session.reset} />}
              <PropertiesFileDialog server={server} isShort={!isWide} />
              <SaveButton isUnsaved={isUnsaved} isSaving={isSaving} onSave={() => void save()} />
            </>
          }
        >
          <div className="@container">
            {reading.state === 'reading' && <LoadingState className="mb-3" />}
            {reading.state === 'failed' && (
              <Notice tone="error" title={t('serverSettings.failedToReadProperties')} className="mb-3">
                <p>{failureText(reading.problem)}</p>
              </Notice>
            )}
            <div className={COLUMNS}>
              {reading.state === 'known' && (
                <>
                  <GameplayCard id="settings-gameplay" className={cx(LEFT, 'order-1')} />
                  <SecurityCard id="settings-security" className={cx(LEFT, 'order-3')} />
                </>
              )}
              <CopyServerCard className={cx(LEFT, 'order-6')} />
              {reading.state === 'known' && (
                <PerformanceCard id="settings-performance" className={cx(RIGHT, 'order-2')} />
              )}
              {edition === 'java' && <StartupCard id="settings-startup" className={cx(RIGHT, 'order-4')} />}
              {serverType && serverKindOf(serverType)?.isOneJar && (
                <VersionCard id="settings-version" serverType={serverType} className={cx(RIGHT, 'order-5')} />
              )}
              <DeleteServerCard className={cx(RIGHT, 'order-7')} />
            </div>
          </div>
        </TabPage>
      </div>
      <SecurityQuestion
        open={isAsking}
        change={question}
        onAnswer={(isWanted) => {
          // Applies the change directly, because going through `changeProperty` would find the
          // same warning and ask again.
          if (isWanted && question) changeWithLinkedProperties(context, question.key, question.value);
          setIsAsking(false);
        }}
      />
      <LeaveQuestion
        description={t('server.unsavedChangesDesc')}
        isUnsaved={isUnsaved}
        isSaving={isSaving}
        hasChanges={async () => {
          // While writes are running, the answer waits for the session's save, so that changes
          // which are just being stored don't raise a needless question. The state is then read
          // again from the store, since the values from the last render are out of date by now.
          if (session.store.getState().writes.length > 0) await session.save();
          // The user may have changed something during the save.
          return isChanged(session.store.getState().changes);
        }}
        onSave={() => void save()}
        onDiscard={session.reset}
      />
      {versionQuestion}
    </SettingsContext>
  );
}

interface WarningProps {
  /** Shows the text in two lines. */
  readonly isShort: boolean;
  /**
   * Drops the unsaved changes; the page passes the session's `reset`.
   */
  readonly onReset: () => void;
}

function UnsavedWarning({ isShort, onReset }: WarningProps) {
  const { t } = useTranslation(['dashboard', 'common']);
  return (
    <p
      role="status"
      className={cx(
        'flex text-xs font-medium whitespace-nowrap text-starting',
        isShort ? 'flex-col items-end' : 'gap-2',
      )}
    >
      <span className="flex items-center gap-2">
        <ChangedDot />
        {t('common.unsavedChanges')}
      </span>
      <button type="button" onClick={onReset} className="rounded-sm font-normal text-text underline">
        {t('serverSettings.reset')}
      </button>
    </p>
  );
}

interface SaveProps {
  readonly isUnsaved: boolean;
  readonly isSaving: boolean;
  readonly onSave: () => void;
}

/**
 * Nothing to save disables the button, except during a save, when it shows its loading state with
 * the matching text.
 */
function SaveButton({ isUnsaved, isSaving, onSave }: SaveProps) {
  const { t } = useTranslation(['dashboard', 'common']);
  return (
    <Button variant="main" disabled={!isUnsaved && !isSaving} loading={isSaving} onClick={onSave}>
      {t(isSaving ? 'common.saving' : 'serverSettings.saveChanges')}
    </Button>
  );
}
