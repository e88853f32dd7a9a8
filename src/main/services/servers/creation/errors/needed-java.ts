import { SUPPORTED } from '#shared/rules/java-compatibility';

/** Messages of games, loaders and start scripts that name the oldest Java on which they run. */
const NAMES_OLDEST: readonly RegExp[] = [
  /\b(?:requires|needs)\b.{0,40}?\bJava (\d+)/i,
  /\bJava (\d+) (?:or (?:above|later|newer)|(?:is )?(?:needed|required))\b/i,
  /\brequires version (\d+) .{0,80}\(java\)/i, // Fabric
];
const NAMES_NEWEST = /\bOnly up to Java (\d+)/i;
/** Java 8 has the number 52. */
const NAMES_FORMAT = /\b(?:class file|major\.minor) version (\d+)/i;

function majorIn(line: string): number | undefined {
  const [, newest] = NAMES_NEWEST.exec(line) ?? [];
  if (newest) return SUPPORTED.findLast((major) => major <= Number(newest));
  const [, format] = NAMES_FORMAT.exec(line) ?? [];
  const [oldest] = NAMES_OLDEST.flatMap((form) => form.exec(line)?.[1] ?? []);
  // Java 8 takes a file of options for the name of a program. Its successor for games is Java 17.
  const needed = line.includes('Could not find or load main class @')
    ? 17
    : Number(oldest ?? Number(format) - 44);
  return SUPPORTED.find((major) => major >= needed);
}

/** The major version of Java that the last message about it asks for. */
export const findNeededJava = (lines: readonly string[]): number | undefined =>
  lines.reduce<number | undefined>((major, line) => majorIn(line) ?? major, undefined);
