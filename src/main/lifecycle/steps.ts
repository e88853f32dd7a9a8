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
}

/** Walks the road, one step after another. A cancellation ends it before the next step, with an `AbortError`. */
export async function walk(road: string, steps: readonly Step[], signal?: AbortSignal): Promise<void> {
  for (const step of steps) {
    throwIfAborted(signal);
    try {
      await step.run();
    } catch (error) {
      if (step.onFailure === 'ends' || signal?.aborted) throw error;
      console.error(`[${road}] "${step.name}" failed:`, error);
    }
  }
}
