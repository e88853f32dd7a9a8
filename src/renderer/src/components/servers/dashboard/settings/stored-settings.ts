import { valueOfToday } from '#shared/rules/game-settings';
import type { PropertyValue } from '#shared/rules/server-properties';
import type { ServerChange, ServerRecord } from '#shared/types/server-record';
import { cleanJvmText, isUsersWord, type RecordSettings, recordSettingsOf } from './record-fields';
import type { Settings } from './save';

/** How a value looks in a field. */
const textOf = (properties: Readonly<Record<string, PropertyValue>>) =>
  Object.fromEntries(
    Object.entries(properties).map(([key, value]) => [key, valueOfToday(key, String(value))]),
  );

/** What a server's record and its properties say, as the settings show it. */
export const settingsOf = (
  server: ServerRecord,
  properties: Readonly<Record<string, PropertyValue>> = {},
): Settings => ({
  properties: textOf(properties),
  record: recordSettingsOf(server),
});

const isLogArgument = (word: string): boolean => word.startsWith('-Dlog4j');

/**
 * What changed settings write into the record. Arguments that are not the user's stay: one of them may be all that
 * keeps players from running their own code on this computer.
 */
export function recordChange(
  { program, jvmText, ...plain }: Partial<RecordSettings>,
  jvmArgs: readonly string[] = [],
  /** What the chosen version needs for a safe log, where one was chosen. */
  logArguments?: readonly string[],
): ServerChange {
  const users = jvmText === undefined ? jvmArgs.filter(isUsersWord) : cleanJvmText(jvmText).split(' ');
  const others = jvmArgs.filter((word) => !isUsersWord(word) && !(logArguments && isLogArgument(word)));
  const changesArguments = jvmText !== undefined || logArguments !== undefined;
  return {
    ...plain,
    ...(program && { version: program.version }),
    ...(program?.paperBuild !== undefined && { paperBuild: program.paperBuild }),
    ...(changesArguments && { jvmArgs: [...users, ...others, ...(logArguments ?? [])].filter(Boolean) }),
  };
}
