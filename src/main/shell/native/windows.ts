import { join } from 'node:path';
import { application } from '../../application';
import { Companion } from './companion';

/** In full, so that no program of the same name elsewhere is taken for it. */
export const systemProgram = (...path: readonly string[]): string =>
  join(process.env.SystemRoot ?? 'C:\\Windows', ...path);

export const windowsCompanion = new Companion(() => ({
  command: systemProgram('System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
  args: [
    '-NoLogo',
    '-NoProfile',
    '-NonInteractive',
    '-STA', // dialogs need it
    '-ExecutionPolicy',
    'Bypass',
    '-InputFormat',
    'None', // or PowerShell reads our lines itself
    '-File',
    join(application.resourcesDir, 'native', 'windows.ps1'),
  ],
}));

/** One argument of a command line, as programs of Windows take it apart. */
export const quoteArgument = (argument: string): string =>
  `"${argument.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`;

/**
 * Starts the application itself in place of its batch file. That would run in the command interpreter, which carries
 * out what a link brings along ("%…%" and "&"). Node is a program of the console, whose window this host leaves out.
 */
const direct = (program: string): readonly string[] =>
  /\.(cmd|bat)$/i.test(program)
    ? [systemProgram('System32', 'conhost.exe'), '--headless', process.execPath, application.mainScript]
    : [program];

export const startCommand = (program: string, args: readonly string[]): string =>
  [...direct(program), ...args].map(quoteArgument).join(' ');

/** Windows puts the link in place of "%1"; every other percent sign must be doubled to stand for itself. */
export const linkCommand = (program: string): string =>
  `${startCommand(program, []).replaceAll('%', '%%')} "%1"`;

/** What `reg.exe` needs to write a text; without a name it is the key's own. */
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
