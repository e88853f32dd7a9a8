import { FAILURES, type Failure } from '#shared/texts/failures';
import { formatPhrase } from '#shared/texts/phrase';
import { formatStage, type Stage } from '#shared/texts/stages';
import type { CreationNews } from '#shared/types/contract/servers/creation';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { AppError } from '#shared/types/result';
import { sendToRenderer } from '../../app/broadcast';
import { getConsoleLines } from '../live';

/**
 * Whether a progress text is shown only until the next one. The console keeps a download only at each quarter, and one of
 * unknown size, which ends in a number of megabytes, not at all.
 */
export function isIntermediateProgress(text: string): boolean {
  const percent = Number(/\b(\d{1,3})%\s*$/.exec(text)?.[1] ?? 0);
  return (percent < 100 && percent % 25 !== 0) || /\(\d+(?:\.\d+)?\s*MB\)\s*$/i.test(text);
}

const MAX_LINES = 500;

/** Reports the progress of a creation to the window, until it is cancelled. */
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

  /** False after a cancellation or a failure, also during the cleanup. */
  get goesOn(): boolean {
    return !this.#hasFailed && !this.signal.aborted;
  }

  get finishedSteps(): number {
    return this.#finishedSteps;
  }

  begin(steps: readonly Stage[]): void {
    this.#tell({ kind: 'layout', stepLabels: steps.map(formatStage), steps });
  }

  finishStep(): void {
    this.#tell({ kind: 'step_done', stepIndex: this.#finishedSteps, success: true });
    this.#finishedSteps += 1;
  }

  /** Reports a failed step that does not fail the creation. */
  finishFailedStep(failure: Failure): void {
    const errorMessage = formatPhrase(FAILURES, failure);
    this.#tell({ kind: 'step_done', stepIndex: this.#finishedSteps, success: false, errorMessage, failure });
  }

  fail({ userMessage, message, failure }: AppError): void {
    const errorMessage = userMessage ?? message;
    this.#tell({ kind: 'step_done', stepIndex: this.#finishedSteps, success: false, errorMessage, failure });
    this.#hasFailed = true;
  }

  say(phrase: Stage): void {
    const message = formatStage(phrase);
    this.#tell({ kind: 'detail', message, phrase });
    if (!isIntermediateProgress(message)) this.#tell({ kind: 'console', message, phrase });
  }

  /** Sends all progress again, for a reloaded window. */
  resend(): void {
    for (const news of [...this.#steps, ...this.#lines]) this.#send(news);
    for (const { text: message, phrase } of getConsoleLines(this.serverId)) {
      this.#send({ kind: 'console', message, phrase });
    }
    if (this.#detail) this.#send(this.#detail);
  }

  #tell(news: CreationNews): void {
    if (this.signal.aborted) return;
    if (news.kind === 'console') this.#lines = [...this.#lines, news].slice(-MAX_LINES);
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
