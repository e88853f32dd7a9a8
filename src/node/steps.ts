import { throwIfAborted } from '#node/cancellation';

/**
 * One step of a long road. A road (the start, the end, filling a new window) is a list of these in their order,
 * so that it can be read, and a family that joins has one obvious place.
 */
export interface Step {
  readonly name: string;
  readonly run: () => unknown;
  /** What a failure of this step does to the road: nothing but a line in the log, unless it says `ends`. */
  readonly onFailure?: 'ends';
  /** The road goes on while this step still runs. */
  readonly inBackground?: true;
}

/** Walks the road, one step after another. A cancellation ends it before the next step, with an `AbortError`. */
export async function walk(road: string, steps: readonly Step[], signal?: AbortSignal): Promise<void> {
  const report = (step: Step, error: unknown) => console.error(`[${road}] "${step.name}" failed:`, error);
  for (const step of steps) {
    throwIfAborted(signal);
    try {
      const done = step.run();
      if (step.inBackground) void Promise.resolve(done).catch((error) => report(step, error));
      else await done;
    } catch (error) {
      if (step.onFailure === 'ends' || signal?.aborted) throw error;
      report(step, error);
    }
  }
}
