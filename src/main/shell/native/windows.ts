import { dirname, join } from 'node:path';
import { application } from '../../application';
import { DesktopHelper } from './desktop-helper';

/** The full path of a system program, so that no other program with the same name is run. */
export const systemProgram = (...path: readonly string[]): string =>
  join(process.env.SystemRoot ?? 'C:\\Windows', ...path);

/** `shell/windows-helper` is its program. */
export const windowsHelper = new DesktopHelper(() => ({
  command: process.execPath,
  args: [
    join(dirname(application.mainScript), 'windows-helper.js'),
    join(application.resourcesDir, 'native', 'windows.manifest'),
  ],
}));

/** Quotes an argument as Windows programs expect it. */
export const quoteArgument = (argument: string): string =>
  `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`;

/**
 * Starts the application directly instead of through its batch file, because the command interpreter would
 * evaluate "%…%" and "&" in a link. `conhost --headless` hides Node's console window.
 */
const getStartCommand = (program: string): readonly string[] =>
  /\.(cmd|bat)$/i.test(program)
    ? [systemProgram('System32', 'conhost.exe'), '--headless', process.execPath, application.mainScript]
    : [program];

export const startCommand = (program: string, args: readonly string[]): string =>
  [...getStartCommand(program), ...args].map(quoteArgument).join(' ');

/** Windows replaces "%1" with the link. Other percent signs are doubled. */
export const linkCommand = (program: string): string =>
  `${startCommand(program, []).replaceAll('%', '%%')} "%1"`;

/** The arguments of `reg.exe` for writing a text. Without a name, the default value of the key is written. */
export const addText = (key: string, name: string | undefined, text: string): readonly string[] => [
  'add',
  key,
  ...(name === undefined ? ['/ve'] : ['/v', name]),
  '/t',
  'REG_SZ',
  '/d',
  text,
  '/f',
];
