import { setMaxListeners } from 'node:events';
import type { Failure } from '#shared/texts/failures';
import { Deadline, throwIfAborted } from './cancellation';
import { failureOf } from './failure';

/**
 * One step of a long road. A road (the start of the application, of a server, a creation, quitting) is a list of these
 * in their order, so that it can be read, and a family that joins has one obvious place.
 */
export interface Step<On = unknown> {
  readonly name: string;
  /** `signal` ends the step with the road or at its time limit; `msLeft` is the time that it has, if it is limited. */
  readonly run: (on: On, signal: AbortSignal, msLeft?: number) => unknown;
  /** Names of steps that must stand earlier in the list; only where the order matters. */
  readonly after?: readonly string[];
  /** "no": the road goes on at once. "in time": it goes on when the road's budget for everything outside is spent. */
  readonly waited?: 'no' | 'in time';
  readonly limitMs?: number;
  /** What a failure does beyond a line in the log. "tells": the road goes on, and its walker hears of it. */
  readonly onFailure?: 'tells' | 'ends';
  /** Takes the step back when a later one ends the road; the last step first. */
  readonly undo?: (on: On) => unknown;
  /** "after": a cancellation takes effect when the step is over. "no": the step is taken even then. */
  readonly cancel?: 'after' | 'no';
  /** Reasons for which the road is walked without this step. */
  readonly notFor?: readonly string[];
}

interface Walk<On> {
  readonly on: On;
  /** Why the road is walked, such as "restart". */
  readonly reason?: string;
  /** For all steps together that are waited for "in time". */
  readonly budgetMs?: number;
  readonly signal?: AbortSignal;
  /** Hears why the road ends, before anything is taken back. */
  readonly onEnd?: (error: unknown) => unknown;
}

/** How long a cancelled step may take to end, so that it leaves nothing half done behind the road's back. */
const GRACE_MS = 5000;

/** Fails when the signal is aborted: at once after a time-out, and a little later after a cancellation. */
const patience = (signal: AbortSignal): Promise<never> =>
  new Promise((_resolve, reject) => {
    const give = () => {
      const isTimeout = signal.reason instanceof Error && signal.reason.name === 'TimeoutError';
      setTimeout(() => reject(signal.reason), isTimeout ? 0 : GRACE_MS).unref();
    };
    if (signal.aborted) give();
    else signal.addEventListener('abort', give, { once: true });
  });

async function take<On>(step: Step<On>, on: On, limitMs: number, signal?: AbortSignal): Promise<void> {
  const limit = new Deadline(signal);
  const isLimited = limitMs < Number.POSITIVE_INFINITY;
  if (isLimited) limit.allow(limitMs, `No end after ${limitMs / 1000} s`);
  try {
    await Promise.race([step.run(on, limit.signal, isLimited ? limitMs : undefined), patience(limit.signal)]);
  } finally {
    limit.end();
  }
}

/**
 * Walks a road, one step after another, and returns what the player must be told. A cancellation ends it with an
 * `AbortError`, a step that "ends" it with its failure; before that, what can be undone is undone.
 */
export async function walk<On>(
  road: string,
  steps: readonly Step<On>[],
  { on, reason, budgetMs = Number.POSITIVE_INFINITY, signal, onEnd }: Walk<On>,
): Promise<readonly Failure[]> {
  const told: Failure[] = [];
  const done: Step<On>[] = [];
  const report = (step: Step<On>, error: unknown) => console.error(`[${road}] "${step.name}" failed:`, error);
  let leftMs = budgetMs;
  if (signal) setMaxListeners(0, signal); // each step may listen to it

  for (const step of steps) {
    if (reason !== undefined && step.notFor?.includes(reason)) continue;
    const isUrgent = step.waited === 'in time';
    const limitMs = Math.min(
      step.limitMs ?? Number.POSITIVE_INFINITY,
      isUrgent ? leftMs : Number.POSITIVE_INFINITY,
    );
    const startedAt = performance.now();
    try {
      if (step.cancel !== 'no') throwIfAborted(signal);
      done.push(step);
      const work = take(step, on, limitMs, step.cancel ? undefined : signal);
      if (step.waited === 'no') work.catch((error) => report(step, error));
      else await work;
    } catch (error) {
      if (step.onFailure === 'ends' || (signal?.aborted && step.cancel !== 'no')) {
        await onEnd?.(error);
        await undo(done, on, report);
        throw error;
      }
      report(step, error);
      if (step.onFailure === 'tells') told.push(failureOf(error));
    }
    if (isUrgent) leftMs = Math.max(0, leftMs - (performance.now() - startedAt));
  }
  return told;
}

async function undo<On>(
  done: readonly Step<On>[],
  on: On,
  report: (step: Step<On>, error: unknown) => void,
): Promise<void> {
  for (const step of done.toReversed()) {
    try {
      await step.undo?.(on);
    } catch (error) {
      report(step, error);
    }
  }
}
