import { codeOf } from '#node/errors';
import { type ProgramResult, runProgram } from '#node/processes';
import type { FileDialogOptions, MessageDialogOptions } from '../../types';

/* Shows dialogs with programs of the desktop. Texts are passed so that they cannot be read as options. */

interface Attempt<Answer> {
  readonly program: string;
  readonly args: readonly string[];
  readonly read: (result: ProgramResult) => Answer;
}

const lines = (text: string): string[] => text.split('\n').filter((line) => line !== '');

/** A file pattern that ignores case, which these dialogs do not do themselves. */
export const caseInsensitivePattern = (extension: string): string =>
  extension === '*'
    ? '*'
    : `*.${extension.replace(/\p{L}/gu, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`)}`;

export function fileDialogs(options: FileDialogOptions): readonly Attempt<readonly string[]>[] {
  const { title, kind, multiple, startIn, filters = [] } = options;
  const read = ({ code, stdout }: ProgramResult) => (code === 0 ? lines(stdout) : []);
  const patterns = filters.flatMap((filter) => filter.extensions.map((each) => `*.${each}`));
  return [
    {
      program: 'zenity',
      args: [
        '--file-selection',
        `--title=${title}`,
        '--separator=\n',
        ...(kind === 'file' ? [] : ['--directory']),
        ...(multiple ? ['--multiple'] : []),
        ...(startIn ? [`--filename=${startIn}/`] : []),
        ...filters.map(
          ({ name, extensions }) =>
            `--file-filter=${name.replaceAll('|', ' ')} | ${extensions.map(caseInsensitivePattern).join(' ')}`,
        ),
      ],
      read,
    },
    {
      program: 'kdialog',
      args: [
        `--title=${title}`,
        ...(multiple ? ['--multiple', '--separate-output'] : []),
        kind === 'file' ? '--getopenfilename' : '--getexistingdirectory',
        '--',
        startIn ?? '.',
        ...(kind === 'file' && patterns.length ? [patterns.join(' ')] : []),
      ],
      read,
    },
  ];
}

/** kdialog's options for the kinds of message. */
const KDIALOG_KINDS = { info: 'msgbox', question: 'msgbox', warning: 'sorry', error: 'error' } as const;

const asHtml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('\n', '<br>');

export function messageDialogs(options: MessageDialogOptions): readonly Attempt<number>[] {
  const { kind, title, message, buttons } = options;
  const last = Math.max(0, buttons.length - 1);
  const [first = 'OK', ...others] = buttons;
  const asks = kind === 'question' && last > 0;

  const zenity: Attempt<number> = {
    program: 'zenity',
    args: [
      kind === 'question' && !asks ? '--info' : `--${kind}`,
      '--no-markup',
      `--title=${title}`,
      `--text=${message}`,
      `--ok-label=${first}`,
      ...(asks ? [`--cancel-label=${others.pop()}`] : []),
      // A single underscore would underline the next letter, so it is doubled.
      ...others.map((label) => `--extra-button=${label.replaceAll('_', '__')}`),
    ],
    read: ({ code, stdout }) => {
      if (code === 0) return 0;
      const pressed = buttons.findIndex((label) => label.replaceAll('_', '__') === stdout.replace(/\n$/, ''));
      return pressed < 0 ? last : pressed;
    },
  };

  // kdialog supports one to three buttons, and reads backslashes as escapes and texts as HTML.
  const text = `<qt>${asHtml(message)}</qt>`.replaceAll('\\', '\\\\');
  const warningPrefix = kind === 'warning' || kind === 'error' ? 'warning' : '';
  const kdialog: Attempt<number> = {
    program: 'kdialog',
    args: [
      `--title=${title}`,
      ...(last === 0
        ? [`--${KDIALOG_KINDS[kind]}=${text}`]
        : [
            `--yes-label=${first}`,
            `--no-label=${buttons[1]}`,
            ...(last === 1 ? [] : [`--cancel-label=${buttons[2]}`]),
            `--${warningPrefix}yesno${last === 1 ? '' : 'cancel'}=${text}`,
          ]),
    ],
    read: ({ code }) => (code !== null && code < last ? code : last),
  };

  const xmessage: Attempt<number> = {
    program: 'xmessage',
    args: [
      '-center',
      '-title',
      title,
      '-buttons',
      buttons.map((label, index) => `${label.replace(/[\\,:]/g, '\\$&')}:${100 + index}`).join(','),
      '-default',
      first,
      ` ${message}`, // the leading space keeps the message from being read as an option
    ],
    read: ({ code }) => (code !== null && code >= 100 ? code - 100 : last),
  };
  return buttons.length > 3 ? [zenity, xmessage] : [zenity, kdialog, xmessage];
}

/** Shows the dialog with the first program that is installed. */
export async function showFirst<Answer>(
  attempts: readonly Attempt<Answer>[],
  signal: AbortSignal,
): Promise<Answer> {
  for (const { program, args, read } of attempts) {
    try {
      const result = await runProgram(program, args, { signal });
      // Without a display the programs exit as if the user had cancelled.
      const broken = result.code === null || result.code > 200 || /open display/i.test(result.stderr);
      if (broken) throw new Error(`${program} could not show the dialog: ${result.stderr.trim()}`);
      return read(result);
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') throw error;
    }
  }
  const names = attempts.map((attempt) => attempt.program).join(', ');
  throw new Error(`No program that shows dialogs is installed. One of these is needed: ${names}`);
}
