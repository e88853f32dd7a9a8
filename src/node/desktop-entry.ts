import { homedir } from 'node:os';
import { join } from 'node:path';

/** The folder with the user's own desktop entries, which menus and link handlers read. */
export const userEntriesFolder = (): string =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications');

/** A text with the escapes of a desktop entry: the ".desktop" file by which Linux desktops know a program. */
export const storedText = (text: string): string =>
  text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\t', '\\t').replaceAll('\r', '\\r');

/** Quoted only if necessary: `xdg-open` of older systems does not support quotes. */
const quoted = (program: string): string =>
  /[\s"'\\<>~|&;$*?#()`]/.test(program) ? `"${program.replace(/["`$\\]/g, '\\$&')}"` : program;

/** The lines of a desktop entry that start a program. Desktops ignore the entry when the program is missing. */
export const startLines = (program: string, argument: string): readonly [exec: string, tryExec: string] => [
  `Exec=${storedText(quoted(program).replaceAll('%', '%%'))} ${argument}`,
  `TryExec=${storedText(program)}`,
];
