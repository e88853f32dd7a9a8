import type { ServerRecord } from '#shared/types/server-record';
import type { TextKey } from '../../../../locales/keys';
import type { PropertyField } from './property-fields';

/* The settings that are stored in the server's record. */

const DEFAULT_RAM = 2048;

export type SettingsGroup = PropertyField['group'] | 'startup' | 'version';

interface RecordField {
  /** The value as the settings show it. */
  readonly read: (server: ServerRecord) => unknown;
  /** The card that contains the setting. */
  readonly group: SettingsGroup;
  /** The part of a save that stores the setting. */
  readonly write: 'record' | 'memory' | 'version';
  /** The text key of a switch on the startup card. The same key with "Desc" at its end is the explanation. */
  readonly label?: Extract<TextKey<'dashboard'>, `startupJvm.${string}`>;
}

/**
 * Memory arguments have their own setting, and the application manages the arguments that do not begin with
 * -X.
 */
export const isUserArgument = (word: string): boolean => /^-x/i.test(word) && !/^-xm[sx]/i.test(word);

/** The user's Java arguments without those that are ignored. */
export const cleanJvmText = (text: string): string =>
  text.trim().split(/\s+/).filter(isUserArgument).join(' ');

/** A build belongs to one version. Without a build, the newest one of that version is used. */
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
  /** Whether the server appears in the list of public servers. */
  visibility: { read: (server) => server.visibility ?? 'invite', group: 'security', write: 'record' },
  /** The user's own Java arguments in one line. */
  jvmText: {
    read: (server) => cleanJvmText((server.jvmArgs ?? []).join(' ')),
    group: 'startup',
    write: 'record',
  },
  /** Empty until the user chooses one. */
  javaPath: { read: (server) => server.javaPath ?? '', group: 'startup', write: 'record' },
  /** In megabytes. */
  ram: { read: (server) => server.ram || DEFAULT_RAM, group: 'performance', write: 'memory' },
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
