/** A text as desktop entries store it. */
export const storedText = (text: string): string =>
  text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('\t', '\\t').replaceAll('\r', '\\r');

/** Only where the path needs it: `xdg-open` of older systems finds no program in quotes. */
const quoted = (program: string): string =>
  /[\s"'\\<>~|&;$*?#()`]/.test(program) ? `"${program.replace(/["`$\\]/g, '\\$&')}"` : program;

/** The lines of a desktop entry that start a program. Without the program, desktops pass over the entry. */
export const startLines = (program: string, argument: string): readonly [exec: string, tryExec: string] => [
  `Exec=${storedText(quoted(program).replaceAll('%', '%%'))} ${argument}`,
  `TryExec=${storedText(program)}`,
];
