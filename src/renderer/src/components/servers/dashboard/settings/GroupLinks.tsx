/*
 * Shows a row of buttons that jump to the settings cards and marks the groups with unsaved
 * changes. The marks come from the session's store: each changed property or record key is mapped
 * to its group, and the set removes duplicates, so several changes in one group give one dot.
 */
import { useStore } from 'zustand';
import { serverKindOf } from '#shared/rules/server-kinds';
import { useTranslation } from '../../../../locales/useTranslation';
import { ChangedDot } from '../../../ui/ChangedDot';
import { ScrollArea } from '../../../ui/ScrollArea';
import { PROPERTY_FIELDS } from './property-fields';
import { RECORD_FIELDS, type RecordSettings, type SettingsGroup } from './record-fields';
import type { Changes } from './save';
import { useServerSettings } from './settings-context';

/** Properties without a field on these cards belong to the resource pack, in the gameplay group. */
const changedGroups = ({ properties, record }: Changes): ReadonlySet<SettingsGroup> =>
  new Set([
    ...Object.keys(properties).map(
      (key) => PROPERTY_FIELDS.find((field) => field.key === key)?.group ?? 'gameplay',
    ),
    ...Object.keys(record).map((key) => RECORD_FIELDS[key as keyof RecordSettings].group),
  ]);

/** Links to the cards when all are in one column, with a mark on those with unsaved changes. */
export function GroupLinks() {
  const { t } = useTranslation('dashboard');
  const { server, edition, session } = useServerSettings();
  const changed = changedGroups(useStore(session.store, ({ changes }) => changes));
  // An unknown server type has no kind, and the comparison with true then leaves the version link
  // out.
  const hasVersion = serverKindOf(server.serverType)?.isOneJar === true;
  // The order here is the order of the buttons. Startup appears only for the Java edition.
  const links: readonly (readonly [SettingsGroup, string])[] = [
    ['gameplay', t('gameplay.title')],
    ['performance', t('performance.title')],
    ['security', t('security.title')],
    ...(edition === 'java' ? [['startup', t('startupJvm.title')] as const] : []),
    ...(hasVersion ? [['version', t('version.title')] as const] : []),
  ];
  const go = (group: SettingsGroup) => {
    // Relies on each card having an id such as settings-gameplay. Without such an element the
    // click does nothing.
    const card = document.getElementById(`settings-${group}`);
    card?.parentElement?.scrollIntoView({ block: 'start' });
    // Moves the keyboard focus to the card too. The focus must not scroll by itself, or it could
    // shift the position set just before.
    card?.focus({ preventScroll: true });
  };
  return (
    <ScrollArea>
      <nav aria-label={t('serverSettings.title')} className="flex gap-0.5 p-1">
        {links.map(([group, label]) => (
          <button
            key={group}
            type="button"
            onClick={() => go(group)}
            className="flex h-7 shrink-0 items-center gap-2 rounded-lg px-2.5 text-xs font-medium text-muted transition-colors hover:bg-raised hover:text-text"
          >
            {label}
            {changed.has(group) && <ChangedDot />}
          </button>
        ))}
      </nav>
    </ScrollArea>
  );
}
