import { setMaxListeners } from 'node:events';
import type { Failure } from '#shared/texts/failures';
import { Deadline, throwIfAborted } from './cancellation';
import { failureOf } from './failure';

/**
 * One step of a workflow. A workflow, such as the start of the application or of a server, is a list of steps, which
 * makes the order easy to read and to extend.
 */
export interface Step<Context = unknown> {
  readonly name: string;
  /** `signal` is aborted with the workflow or at the step's time limit. `msLeft` is the remaining time of a limited step. */
  readonly run: (context: Context, signal: AbortSignal, msLeft?: number) => unknown;
  /** Names of steps that must come earlier in the list. */
  readonly after?: readonly string[];
  /**
   * "background": the workflow does not wait for the step. "within budget": the workflow waits only while time for
   * outside services is left.
   */
  readonly mode?: 'background' | 'within budget';
  readonly limitMs?: number;
  /** Every failure is logged. "report": it is also returned to the caller. "abort": it ends the workflow. */
  readonly onFailure?: 'report' | 'abort';
  /** Called when a later step aborts the workflow, from the last step to the first. */
  readonly undo?: (context: Context) => unknown;
  /** "finish": a cancellation takes effect after this step. "ignore": the step runs even after a cancellation. */
  readonly onCancel?: 'finish' | 'ignore';
  /** Reasons of the workflow for which this step is skipped. */
  readonly skipFor?: readonly string[];
}

interface RunOptions<Context> {
  readonly context: Context;
  /** Why the workflow runs, such as "restart". */
  readonly reason?: string;
  /** The total time of all steps with the mode "within budget". */
  readonly budgetMs?: number;
  readonly signal?: AbortSignal;
  /** Called with the error that ends the workflow, before any step is undone. */
  readonly onAbort?: (error: unknown) => unknown;
}

/** The time for a cancelled step to end, so that it does not continue after the workflow. */
const GRACE_MS = 5000;

/** Rejects when the signal is aborted: at once after a time-out, and after a grace period when it was cancelled. */
const rejectWhenAborted = (signal: AbortSignal): Promise<never> =>
  new Promise((_resolve, reject) => {
    const onAbort = () => {
      const isTimeout = signal.reason instanceof Error && signal.reason.name === 'TimeoutError';
      setTimeout(() => reject(signal.reason), isTimeout ? 0 : GRACE_MS).unref();
    };
    if (signal.aborted) onAbort();
    else signal.addEventListener('abort', onAbort, { once: true });
  });

async function runStep<Context>(
  step: Step<Context>,
  context: Context,
  limitMs: number,
  signal?: AbortSignal,
): Promise<void> {
  const limit = new Deadline(signal);
  const isLimited = limitMs < Number.POSITIVE_INFINITY;
  if (isLimited) limit.setLimit(limitMs, `No end after ${limitMs / 1000} s`);
  try {
    await Promise.race([
      step.run(context, limit.signal, isLimited ? limitMs : undefined),
      rejectWhenAborted(limit.signal),
    ]);
  } finally {
    limit.end();
  }
}

/**
 * Runs the steps of a workflow in their order, and returns the failures to report to the player. A cancellation ends
 * the workflow with an `AbortError`, and a step with `onFailure: 'abort'` with its own error; completed steps are undone
 * first.
 */
export async function runSteps<Context>(
  workflow: string,
  steps: readonly Step<Context>[],
  { context, reason, budgetMs = Number.POSITIVE_INFINITY, signal, onAbort }: RunOptions<Context>,
): Promise<readonly Failure[]> {
  const reported: Failure[] = [];
  const done: Step<Context>[] = [];
  const log = (step: Step<Context>, error: unknown) =>
    console.error(`[${workflow}] "${step.name}" failed:`, error);
  let leftMs = budgetMs;
  if (signal) setMaxListeners(0, signal); // each step may add a listener

  for (const step of steps) {
    if (reason !== undefined && step.skipFor?.includes(reason)) continue;
    const isBudgeted = step.mode === 'within budget';
    const limitMs = Math.min(
      step.limitMs ?? Number.POSITIVE_INFINITY,
      isBudgeted ? leftMs : Number.POSITIVE_INFINITY,
    );
    const startedAt = performance.now();
    try {
      if (step.onCancel !== 'ignore') throwIfAborted(signal);
      done.push(step);
      const work = runStep(step, context, limitMs, step.onCancel ? undefined : signal);
      if (step.mode === 'background') work.catch((error) => log(step, error));
      else await work;
    } catch (error) {
      if (step.onFailure === 'abort' || (signal?.aborted && step.onCancel !== 'ignore')) {
        await onAbort?.(error);
        await undo(done, context, log);
        throw error;
      }
      log(step, error);
      if (step.onFailure === 'report') reported.push(failureOf(error));
    }
    if (isBudgeted) leftMs = Math.max(0, leftMs - (performance.now() - startedAt));
  }
  return reported;
}

async function undo<Context>(
  done: readonly Step<Context>[],
  context: Context,
  log: (step: Step<Context>, error: unknown) => void,
): Promise<void> {
  for (const step of done.toReversed()) {
    try {
      await step.undo?.(context);
    } catch (error) {
      log(step, error);
    }
  }
}
