import type { ServerRecord } from '#shared/types/server-record';
import type { TextKey } from '../../../../locales/keys';
import type { PropertyField } from './property-fields';

/*
 * What the record of a server says, as far as it is changed here.
 */

const USUAL_RAM = 2048;

export type SettingsGroup = PropertyField['group'] | 'startup' | 'version';

interface RecordField {
  /** As the settings show it. */
  readonly read: (server: ServerRecord) => unknown;
  /** The card that it stands on. */
  readonly group: SettingsGroup;
  /** The part of a save that stores it. */
  readonly write: 'record' | 'memory' | 'version';
  /** For a switch on the card of the startup. The table of texts explains it in a second one, which ends in "Desc". */
  readonly label?: Extract<TextKey<'dashboard'>, `startupJvm.${string}`>;
}

/** The memory has a setting of its own, and other arguments belong to those who set them. */
export const isUsersWord = (word: string): boolean => /^-x/i.test(word) && !/^-xm[sx]/i.test(word);

/** The line of Java arguments as it counts. */
export const cleanJvmText = (text: string): string => text.trim().split(/\s+/).filter(isUsersWord).join(' ');

/** A build belongs to one version: without it, the newest one of that version is meant. */
interface Program {
  readonly version: string;
  readonly paperBuild?: number;
}

export const RECORD_FIELDS = {
  vezorivariveContentEnabled: {
    read: (server) => server.vezorivariveContentEnabled,
    group: 'performance',
    write: 'record',
  },
  startOnAppLaunch: {
    read: (server) => server.startOnAppLaunch ?? false,
    group: 'startup',
    write: 'record',
    label: 'startupJvm.startOnAppLaunch',
  },
  autoRestartOnCrash: {
    read: (server) => server.autoRestartOnCrash ?? false,
    group: 'startup',
    write: 'record',
    label: 'startupJvm.autoRestartOnCrash',
  },
  enableNogui: {
    read: (server) => server.enableNogui ?? true,
    group: 'startup',
    write: 'record',
    label: 'startupJvm.useNogui',
  },
  /** Whether everybody finds it in the list of public servers. */
  visibility: { read: (server) => server.visibility ?? 'invite', group: 'security', write: 'record' },
  /** The arguments that are the user's affair, as one line. */
  jvmText: {
    read: (server) => cleanJvmText((server.jvmArgs ?? []).join(' ')),
    group: 'startup',
    write: 'record',
  },
  /** Empty while none was chosen. */
  javaPath: { read: (server) => server.javaPath ?? '', group: 'startup', write: 'record' },
  /** In megabytes. */
  ram: { read: (server) => server.ram || USUAL_RAM, group: 'performance', write: 'memory' },
  program: {
    read: ({ version, paperBuild }): Program => ({ version: version ?? '', paperBuild }),
    group: 'version',
    write: 'version',
  },
} as const satisfies Readonly<Record<string, RecordField>>;

type Fields = typeof RECORD_FIELDS;
export type RecordSettings = { readonly [Field in keyof Fields]: ReturnType<Fields[Field]['read']> };
export type StartupSwitch = {
  [Field in keyof Fields]: Fields[Field] extends { readonly label: string } ? Field : never;
}[keyof Fields];

export const recordSettingsOf = (server: ServerRecord): RecordSettings =>
  Object.fromEntries(
    Object.entries(RECORD_FIELDS).map(([field, { read }]) => [field, read(server)]),
  ) as unknown as RecordSettings;
