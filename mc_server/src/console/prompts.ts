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
const ANY_KEY = /press\s+(?:(?:any\s+|a\s+)?key|enter\s+to)\b|\. \. \. ?$/i;
const KEPT = 1024;

const WORD = String.raw`["'\x60]?(yes|true|i agree|agree|accept)\b`;
/** Questions of start scripts and installers that insist on a word. */
const ASKS_FOR_WORD = [
  new RegExp(String.raw`\b(?:typ(?:e|ing)|enter|write|answer)\s+(?:in\s+|with\s+)?${WORD}`, 'i'),
  /[([]\s*(yes|y|true)\s*[/|,]\s*(?:no|n|false)\s*[)\]]/i,
];
/** Only the user may agree to these. */
const DESTROYS = /\b(?:delet|eras|overwrit|remov|reset|wip)/i;
/** A text that goes on after this time was no question. */
const QUESTION_MS = 500;

/** The word that lets a script continue. The user has agreed to the game's licence and to the script already. */
export function wordAskedFor(output: string): string | undefined {
  const lines = output.split(/\r?\n/).filter((line) => line.trim() !== '');
  if (DESTROYS.test(lines.slice(-3).join(' '))) return undefined;
  // Some scripts print the question above a line such as "Answer: ".
  const question = lines.slice(-2).reverse();
  return question.flatMap((line) => ASKS_FOR_WORD.flatMap((form) => form.exec(line)?.[1] ?? []))[0];
}

interface PromptOptions {
  /** Whether questions that insist on a word are answered too. The same text in a running game is no question. */
  readonly answersWords?: () => boolean;
  /** Called before an answer is sent. */
  readonly onAnswer?: (answer: string) => void;
}

/**
 * Answers a script or an installer that waits for a key or a word. Such a prompt often ends without a line break, so
 * the raw output is searched.
 */
export function attachPromptAutoAnswer(
  child: ChildProcess,
  { answersWords = () => false, onAnswer }: PromptOptions = {},
): void {
  let quiet: NodeJS.Timeout | undefined;
  const send = (answer: string) => {
    if (!child.stdin?.writable) return;
    onAnswer?.(answer);
    child.stdin.write(`${answer}\n`, () => {});
  };
  for (const output of [child.stdout, child.stderr]) {
    const decoder = new StringDecoder('utf8');
    let recent = '';
    const look = (chunk: Buffer | string) => {
      clearTimeout(quiet);
      recent = (recent + (typeof chunk === 'string' ? chunk : decoder.write(chunk))).slice(-KEPT);
      const isKeyWanted = ANY_KEY.test(recent);
      const word = isKeyWanted || !answersWords() ? undefined : wordAskedFor(recent);
      if (word) {
        quiet = setTimeout(() => {
          recent = '';
          if (answersWords()) send(word);
        }, QUESTION_MS);
      }
      if (!isKeyWanted) return;
      recent = '';
      send('');
    };
    output?.on('data', look);
    child.once('close', () => {
      clearTimeout(quiet);
      output?.off('data', look);
    });
  }
}
