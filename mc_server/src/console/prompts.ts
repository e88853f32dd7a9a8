import type { ChildProcess } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';

const PAUSE_MS = 7500;
const CONFIRM = 'fml confirm';

/** The command that answers a question on the console. */
function answerTo(text: string): string | undefined {
  if (/\/fml confirm|fml confirm or|fml\.queryresult/i.test(text)) return CONFIRM;
  return /press any key|any key to continue/i.test(text) ? '' : undefined;
}

/** Answers questions that would block a start for ever. A burst of questions is answered once. */
export class PromptAnswerer {
  #lastAnswerAt = Number.NEGATIVE_INFINITY;
  /**
   * Forge asks before it removes the blocks of missing mods from a world. While some mods could not be downloaded,
   * the user has to decide.
   */
  isContentComplete = true;

  constructor(private readonly now: () => number = Date.now) {}

  offer(text: string, send: (command: string) => void): void {
    const answer = answerTo(text);
    if (answer === undefined || (answer === CONFIRM && !this.isContentComplete)) return;
    if (this.now() - this.#lastAnswerAt < PAUSE_MS) return;
    this.#lastAnswerAt = this.now();
    send(answer);
  }
}

/** The `pause` of Windows is translated, but ends with spaced dots in every language. */
const ANY_KEY = /press\s+(?:any\s+|a\s+)?key\b|\. \. \. ?$/i;
const KEPT = 1024;

/**
 * Presses a key for a script or an installer that waits for one. Such a prompt ends without a line break, so the raw
 * output is searched.
 */
export function attachPromptAutoAnswer(child: ChildProcess): void {
  for (const output of [child.stdout, child.stderr]) {
    const decoder = new StringDecoder('utf8');
    let recent = '';
    const look = (chunk: Buffer | string) => {
      recent = (recent + (typeof chunk === 'string' ? chunk : decoder.write(chunk))).slice(-KEPT);
      if (!ANY_KEY.test(recent)) return;
      recent = '';
      if (child.stdin?.writable) child.stdin.write('\n', () => {});
    };
    output?.on('data', look);
    child.once('close', () => output?.off('data', look));
  }
}
