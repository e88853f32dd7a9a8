import { FAILURES, type Failure } from '#shared/texts/failures';
import { wordPhrase } from '#shared/texts/phrase';
import { type Stage, stageOf, wordStage } from '#shared/texts/stages';
import type { CreationNews } from '#shared/types/contract/servers/creation';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { AppError } from '#shared/types/result';
import { sendToRenderer } from '../../app/broadcast';
import { getLogCacheForServer } from '../live';

/** Of a download, the console keeps each quarter; what lies between is news for a moment only. */
export function isIntermediateProgress(text: string): boolean {
  const percent = Number(/\b(\d{1,3})%\s*$/.exec(text)?.[1] ?? 0);
  return (percent < 100 && percent % 25 !== 0) || /\(\d+(?:\.\d+)?\s*MB\)\s*$/i.test(text);
}

const MOST_LINES = 500;

/** Tells the window how far a new server is. A creation that was cancelled says nothing more. */
export class CreationProgress {
  #steps: readonly CreationNews[] = [];
  #lines: readonly CreationNews[] = [];
  #detail: CreationNews | undefined;
  #hasFailed = false;
  #finishedSteps = 0;

  constructor(
    private readonly serverId: string,
    private readonly signal: AbortSignal,
  ) {}

  /** False once it was cancelled or has failed, also while what there is of the server is still taken back. */
  get goesOn(): boolean {
    return !this.#hasFailed && !this.signal.aborted;
  }

  get finishedSteps(): number {
    return this.#finishedSteps;
  }

  begin(steps: readonly Stage[]): void {
    this.#tell({ kind: 'layout', stepLabels: steps.map(wordStage), steps });
  }

  finishStep(): void {
    this.#tell({ kind: 'step_done', stepIndex: this.#finishedSteps, success: true });
    this.#finishedSteps += 1;
  }

  /** The last step has come to nothing, and the server does without it. */
  missStep(failure: Failure): void {
    const errorMessage = wordPhrase(FAILURES, failure);
    this.#tell({ kind: 'step_done', stepIndex: this.#finishedSteps, success: false, errorMessage, failure });
  }

  fail({ userMessage, message, failure }: AppError): void {
    const errorMessage = userMessage ?? message;
    this.#tell({ kind: 'step_done', stepIndex: this.#finishedSteps, success: false, errorMessage, failure });
    this.#hasFailed = true;
  }

  /** What is being done at this moment. */
  say(phrase: Stage): void {
    const message = wordStage(phrase);
    this.#tell({ kind: 'detail', message, phrase });
    if (!isIntermediateProgress(message)) this.#tell({ kind: 'console', message, phrase });
  }

  /** For a window that has just begun to follow. */
  tellAgain(): void {
    for (const news of [...this.#steps, ...this.#lines]) this.#send(news);
    for (const message of getLogCacheForServer(this.serverId)) {
      this.#send({ kind: 'console', message, phrase: stageOf('said', { text: message }) });
    }
    if (this.#detail) this.#send(this.#detail);
  }

  #tell(news: CreationNews): void {
    if (this.signal.aborted) return;
    if (news.kind === 'console') this.#lines = [...this.#lines, news].slice(-MOST_LINES);
    else if (news.kind === 'detail') this.#detail = news;
    else {
      this.#steps = [...this.#steps, news];
      this.#detail = undefined;
    }
    this.#send(news);
  }

  #send(news: CreationNews): void {
    sendToRenderer(IPC_CHANNELS.WIZARD_CREATION_UI_UPDATE, { serverId: this.serverId, ...news });
  }
}
