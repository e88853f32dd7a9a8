import { currentValueOf } from '#shared/rules/game-settings';
import type { PropertyValue } from '#shared/rules/server-properties';
import type { ServerChange, ServerRecord } from '#shared/types/server-record';
import { cleanJvmText, isUserArgument, type RecordSettings, recordSettingsOf } from './record-fields';
import type { Settings } from './save';

/** The values as text for the fields. */
const textOf = (properties: Readonly<Record<string, PropertyValue>>) =>
  Object.fromEntries(
    Object.entries(properties).map(([key, value]) => [key, currentValueOf(key, String(value))]),
  );

/** The settings from a server's record and its properties. */
export const settingsOf = (
  server: ServerRecord,
  properties: Readonly<Record<string, PropertyValue>> = {},
): Settings => ({
  properties: textOf(properties),
  record: recordSettingsOf(server),
});

const isLogArgument = (word: string): boolean => word.startsWith('-Dlog4j');

/**
 * The changes of the server's record. Java arguments that the application set itself are kept, since one of
 * them may protect this computer from code that players send.
 */
export function recordChange(
  { program, jvmText, ...plain }: Partial<RecordSettings>,
  jvmArgs: readonly string[] = [],
  /** The arguments that protect the chosen version from the Log4j vulnerability. */
  logArguments?: readonly string[],
): ServerChange {
  const users = jvmText === undefined ? jvmArgs.filter(isUserArgument) : cleanJvmText(jvmText).split(' ');
  const others = jvmArgs.filter((word) => !isUserArgument(word) && !(logArguments && isLogArgument(word)));
  const changesArguments = jvmText !== undefined || logArguments !== undefined;
  return {
    ...plain,
    ...(program && { version: program.version }),
    ...(program?.paperBuild !== undefined && { paperBuild: program.paperBuild }),
    ...(changesArguments && { jvmArgs: [...users, ...others, ...(logArguments ?? [])].filter(Boolean) }),
  };
}
