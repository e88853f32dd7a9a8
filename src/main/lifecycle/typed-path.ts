/*
 * Falls back to a typed path when the system's file dialog fails to open. The wrapped
 * `chooseFiles` stores its resolver in `question` and asks the window; the channel handler later
 * checks the reply and settles that promise. Only one question is open at a time.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { messageOf } from '#node/errors';
import { FailureError, toPlainResult } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { handle, sendToWindow } from '../channels';
import type { Desktop } from '../shell';
import { listeningWindow } from './main-window';

type Options = Parameters<Desktop['chooseFiles']>[0];

interface Question {
  readonly kind: Options['kind'];
  readonly answer: (paths: readonly string[]) => void;
}

let question: Question | undefined;

/** The path as the user means it. Windows copies paths with quotes. */
async function checkTyped(typed: string, kind: Options['kind']): Promise<string> {
  // Trimming comes first, so ` "C:\My Files" ` becomes `C:\My Files`; a quote on one side only is
  // kept.
  const path = typed.trim().replace(/^"(.*)"$/, '$1');
  if (!isAbsolute(path)) throw new FailureError('typedPathIncomplete');
  // A timeout ends up here too, so a drive that does not answer is reported as a missing path.
  const entry = await withFolderTimeout(path, () => stat(path)).catch((cause) => {
    throw new FailureError('typedPathMissing', { path }, { cause });
  });
  if (kind === 'file' && entry.isDirectory()) throw new FailureError('typedPathIsFolder', { path });
  if (kind === 'folder' && !entry.isDirectory()) throw new FailureError('typedPathIsFile', { path });
  return path;
}

/** Where the system's file dialog cannot be opened, the window asks the user to type the path. */
export function withTypedPaths(desktop: Desktop): Desktop {
  return {
    ...desktop,
    async chooseFiles(options) {
      try {
        return await desktop.chooseFiles(options);
      } catch (error) {
        const window = listeningWindow();
        if (!window) throw error;
        console.warn('[Desktop] The file dialog cannot be opened:', messageOf(error));
        // The earlier caller gets an empty choice; otherwise its promise would never settle once
        // `question` is overwritten.
        question?.answer([]);
        return new Promise((answer) => {
          const { kind, title } = options;
          question = { kind, answer };
          sendToWindow(window, 'ASK_FOR_PATH', { title });
        });
      }
    },
  };
}

/** Without a path, the user has cancelled. */
export function registerTypedPaths(): void {
  handle('CHOOSE_TYPED_PATH', (_event, typed) =>
    toPlainResult(async () => {
      // Checking takes time and a newer question may arrive meanwhile, so this one is held and
      // only cleared below if it is still current. A failed check throws before the answer, which
      // leaves the question open for another try.
      const asked = question;
      const paths = asked && typeof typed === 'string' ? [await checkTyped(typed, asked.kind)] : [];
      asked?.answer(paths);
      if (question === asked) question = undefined;
    }),
  );
}
