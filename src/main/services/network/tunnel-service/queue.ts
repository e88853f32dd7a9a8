import { type RetryOptions, reliableRetry } from '#node/retry';
import { SerialQueue } from '#node/serial-queue';
import { isRetryable } from './errors';

/** Retries a task, except after refusals that a retry cannot change. */
const retryPlayit = <Result>(
  area: string,
  task: () => Promise<Result>,
  options: RetryOptions = {},
): Promise<Result> =>
  reliableRetry(task, {
    maxRetries: 4,
    shouldRetry: isRetryable,
    onRetry: ({ attempt, nextDelayMs, healthOk, error }) =>
      console.warn(`[${area}] retry ${attempt} in ${nextDelayMs}ms (health=${healthOk})`, error),
    ...options,
  });

export interface TaskOptions {
  /** False: a single attempt. */
  readonly retry?: boolean;
  readonly retryOptions?: RetryOptions;
}

/**
 * Runs changes of tunnels one after another. A task must not wait for a task that it adds itself: both
 * would wait forever.
 */
export class PlayitTaskQueue {
  readonly #queue = new SerialQueue();

  add<Result>(task: () => Promise<Result>, options: TaskOptions = {}): Promise<Result> {
    const { retry = true, retryOptions } = options;
    return this.#queue.run(async () => {
      // The caller may have cancelled while other tasks were running.
      retryOptions?.signal?.throwIfAborted();
      return retry ? retryPlayit('PlayitQueue', task, retryOptions) : task();
    });
  }
}
