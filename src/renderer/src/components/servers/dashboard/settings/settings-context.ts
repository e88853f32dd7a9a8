/*
 * Passes a server, its edition and its settings session down to the components, with hooks that
 * read single settings from the session's store. A displayed value comes from the unsaved changes
 * first, then from the stored values. Edits go back through session.change, which updates the
 * store and so the components that show the setting.
 */
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { Edition } from '#shared/rules/server-kinds';
import type { ServerRecord } from '#shared/types/server-record';
import { PROPERTY_FIELDS, withLinkedProperties } from './property-fields';
import type { RecordSettings } from './record-fields';
import type { SaveState } from './save';
import type { SettingsSession } from './settings-session';

interface ServerSettingsContext {
  readonly server: ServerRecord;
  readonly edition: Edition;
  readonly session: SettingsSession;
  /** Asks the user first if the change would let strangers join. */
  readonly changeProperty: (key: string, value: string) => void;
}

/** The server whose settings are shown, and its unsaved changes. */
export const SettingsContext = createContext<ServerSettingsContext | undefined>(undefined);

export function useServerSettings(): ServerSettingsContext {
  const context = useContext(SettingsContext);
  if (!context) throw new Error('useServerSettings needs a SettingsContext around the component');
  return context;
}

/**
 * The component renders again only when the selected value is a different one, so a selector
 * should return an existing or primitive value, not a new object each time.
 */
const useSettingsState = <Value>(select: (state: SaveState) => Value): Value =>
  useStore(useServerSettings().session.store, select);

/**
 * A property without a field description, or without a usual value there, is shown as empty text.
 */
const usualOf = (key: string): string => PROPERTY_FIELDS.find((field) => field.key === key)?.usual ?? '';

/** The displayed value of a property in `server.properties`, and whether it is unsaved. */
export function useProperty(key: string) {
  const value = useSettingsState(
    ({ changes, stored }) => changes.properties[key] ?? stored.properties[key] ?? usualOf(key),
  );
  // The presence of the key counts, not its value, so a property that was emptied by the user is
  // also unsaved.
  const changed = useSettingsState(({ changes }) => Object.hasOwn(changes.properties, key));
  return { value, changed };
}

/** A setting stored in the server's record. */
export function useRecordSetting<Field extends keyof RecordSettings>(field: Field) {
  const { session } = useServerSettings();
  return {
    value: useSettingsState(
      ({ changes, stored }) => (changes.record[field] ?? stored.record[field]) as RecordSettings[Field],
    ),
    changed: useSettingsState(({ changes }) => Object.hasOwn(changes.record, field)),
    change: (value: RecordSettings[Field]) => session.change({ record: { [field]: value } }),
  };
}

/**
 * Puts a property and those that depend on it into one change. For the java edition, turning
 * 'white-list' off also turns 'enforce-whitelist' off. It asks the user nothing.
 */
export const changeWithLinkedProperties = (
  { session, edition }: Pick<ServerSettingsContext, 'session' | 'edition'>,
  key: string,
  value: string,
): void => session.change({ properties: withLinkedProperties(key, value, edition) });
